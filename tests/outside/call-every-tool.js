// Steers a blank show with the official MCP client. REST makes what no tool can, and is the witness of what they did.
const assert = require('assert/strict');
const {Client} = require('@modelcontextprotocol/sdk/client/index.js');
const {StreamableHTTPClientTransport} = require('@modelcontextprotocol/sdk/client/streamableHttp.js');

const host = 'http://127.0.0.1:8989';
const client = new Client({name: 'trial', version: '1'});
const called = new Set();

async function answerOf(name, args) {
    called.add(name);
    const {isError, content} = await client.callTool({name, arguments: args});
    return {isError, text: content[0].text};
}

async function call(name, args) {
    const {isError, text} = await answerOf(name, args);
    assert(!isError, `${name}: ${text}`);
    return JSON.parse(text);
}

async function refused(name, args, text) {
    assert.deepEqual(await answerOf(name, args), {isError: true, text});
}

async function rest(path, body) {
    const answer = await fetch(host + path, body && {method: 'POST', body: JSON.stringify(body)});
    assert(answer.ok, `${path}: ${answer.status}`);
    return (await answer.json()).data;
}

async function comesToBe(path, state) {
    for (let tries = 0; (await rest(path)).attributes['live-state'] !== state; ++tries) {
        assert(tries < 600, `${path} is not ${state}`);
        await new Promise(resolve => setTimeout(resolve, 100));
    }
}

async function catalogues() {
    for (const [kind, key] of [['source', 'sourceType'], ['layer', 'layerType'], ['output_destination', 'outputDestinationType']])
        for (const {id} of (await call(`list_${kind}_types`))[key + 's'])
            assert(Array.isArray((await call(`get_${kind}_type`, {[key + 'ID']: id}))[key].parameters));
}

async function layers(documentID, D) {
    const layerType = (await call('list_layer_types')).layerTypes.find(type => /switcher/i.test(type.id)).id;
    const layerID = (await call('create_layer', {documentID, layerType, name: 'Cameras'})).id;
    const layer = {documentID, layerID}, L = `${D}/layers/${layerID}`;
    await call('set_layer_live', {...layer, state: 'live'});
    await comesToBe(L, 'live');
    const [variant] = (await call('list_layer_variants', layer)).variants;
    assert(variant.isLive);
    await call('trigger_layer_signal', {...layer, signalKey: variant.signalKeys[0]});

    await rest(D + '/layer-sets', {name: 'On'});
    await call('set_layer_live', {...layer, state: 'toggle'});
    await comesToBe(L, 'off');
    const [set] = (await call('list_layer_sets', {documentID})).layerSets;
    assert(!set.isActive);
    await call('recall_layer_set', {documentID, layerSetID: set.id});
    await comesToBe(L, 'live');
    await call('cycle_layer_variants', {...layer, direction: 'next'});
    await call('delete_layer', layer);
    assert.deepEqual((await call('list_layers', {documentID})).layers, []);
}

async function sources(documentID, D) {
    const film = await rest(D + '/sources', {'source-type': 'com.nemba.velaCast.sources.moviePlayerSource',
                                             filepath: process.cwd() + '/film.mp4'});
    const sourceInputKey = 'hyIn_VideoSourceAImage';
    const layer = await rest(D + '/layers', {layerType: 'com.nemba.marbeck.layer.singlevideo',
                                             'input-values': {[sourceInputKey]: film.id}});
    await call('set_layer_live', {documentID, layerID: layer.id, state: 'live'});
    await comesToBe(layer.links.self, 'live');
    const listed = (await call('list_sources', {documentID})).sources.find(source => source.isMediaControllable);
    assert.equal(listed.type, 'HYMoviePlayerSource');
    const source = {documentID, sourceID: listed.id};
    await call('perform_source_media_control', {...source, command: 'seektotime:12.5'});
    await call('perform_layer_input_media_control', {documentID, layerID: layer.id, sourceInputKey, command: 'skiptostart'});
    const receiver = (await call('list_source_types')).sourceTypes.find(type => /srt/i.test(type.id));
    await rest(D + '/sources', {'source-type': receiver.id});
    const {id, availableActions} = (await call('list_sources', {documentID})).sources.find(each => each.type === 'HYSRTSource');
    await call('perform_source_action', {documentID, sourceID: id, actionName: availableActions[1]});
    await refused('perform_source_action', {...source, actionName: 'x'}, "Action 'x' is not available. Available: ");
    await refused('trigger_source_signal', {...source, signalKey: 'x'}, 'This source type does not expose signals.');
    await refused('trigger_filter_signal', {...source, filterID: 'x', signalKey: 'x'}, 'Filter not found: x');
}

async function going(documentID, D) {
    const output = await rest(D + '/output-destinations', {
        'output-destination-type': 'com.nemba.velaCast.outputDestination.fileRecording',
        'starts-with-show': false, settings: {location: process.cwd(), filename: 'take'}});
    for (const [state, reached] of [['live', 'live'], ['off', 'preview']]) {
        await call('set_output_destination_live', {documentID, outputDestinationID: output.id, state});
        await comesToBe(output.links.self, reached);
        const {outputDestinations} = await call('list_output_destinations', {documentID});
        assert.equal(outputDestinations.find(each => each.id === output.id).isLive, state === 'live');
    }
    for (const [state, reached] of [['live', 'live'], ['toggle', 'off']]) {
        await call('set_document_live', {documentID, state});
        await comesToBe(D, reached);
    }
}

async function main() {
    const transport = new StreamableHTTPClientTransport(new URL(host + '/mcp'));
    await client.connect(transport);
    const documentID = (await call('list_documents')).documents[0].id;
    for (const part of [catalogues, layers, sources, going]) await part(documentID, '/api/v1/documents/' + documentID);
    assert.deepEqual([...called].sort(), (await client.listTools()).tools.map(tool => tool.name).sort());

    const layerID = (await call('list_layers', {documentID})).layers[0].id;
    const addresses = (await client.listResources()).resources.map(resource => resource.uri);
    for (const {uriTemplate} of (await client.listResourceTemplates()).resourceTemplates)
        addresses.push(uriTemplate.replace('{documentID}', documentID).replace('{layerID}', layerID));
    for (const uri of addresses) JSON.parse((await client.readResource({uri})).contents[0].text);
    await transport.terminateSession();
    await client.close();
    console.log(`Called ${called.size} tools and read ${addresses.length} resources.`);
}

main().catch(error => {
    console.error(error);
    process.exit(1);
});
