// Makes one of everything, and has jsonapi-validator judge each answer. Our errors have a "description", which it refuses.
const {Validator} = require('jsonapi-validator');

const validator = new Validator();
const seen = new Set();

async function ask(path, method = 'GET', body) {
    const answer = await fetch('http://127.0.0.1:8989' + path, {method, body: body && JSON.stringify(body)});
    const document = await answer.json();
    if (answer.status === 409) return; // a driver or runtime that this machine lacks
    if (!answer.ok) throw new Error(`${path}: ${JSON.stringify(document)}`);
    validator.validate(document);
    [document.data].flat().forEach(resource => seen.add(resource.type));
    return document.data;
}

async function main() {
    const show = (await ask('/api/v1/documents'))[0].links.self;
    for (const [catalogue, collection, key] of [['layertypes', 'layers', 'layerType'],
                                                ['sourcetypes', 'sources', 'source-type'],
                                                ['outputdestinationtypes', 'output-destinations', 'output-destination-type']]) {
        for (const {id} of await ask('/api/v1/' + catalogue)) {
            await ask(`/api/v1/${catalogue}/${id}`);
            if (!id.startsWith('com.nemba.velaCast.sources.') && !id.includes('irtualCamera'))
                await ask(`${show}/${collection}`, 'POST', {[key]: id});
        }
    }
    for (const layer of await ask(show + '/layers')) await ask(layer.links.self + '/variants');
    await ask(show + '/layer-sets', 'POST', {});
    await ask(show + '/data-store/notes', 'PUT', {});
    for (const rest of ['', '/sources', '/layer-sets', '/output-destinations', '/data-store', '/layers?include=data.attributes'])
        await ask(show + rest);
    console.log('Valid:', [...seen].join(', '));
}

main().catch(error => {
    console.error(error.message, error.errors || '');
    process.exit(1);
});
