// One show: its picture, layers, layer sets, outputs and surfaces.
import {pathOf} from '../data/Mirror.js';
import {Surface} from '../data/Surface.js';
import {isRunning, nameOf, stateOf} from '../data/states.js';
import './ProgramPicture.js';
import {h} from './dom.js';
import {ask, bar, icon, linkCard, linkTo, list, names, pane, status, trouble} from './parts.js';
import {editSurface} from './surfacePage.js';

// Buttons say which way they switch, so that two people who press at once don't undo each other.
const switchOn = (connection, resource) => connection.act(`${pathOf(resource)}/setLive`);
const switchOff = (connection, resource) => connection.act(`${pathOf(resource)}/setOff`);

function stateButton(kind, resource, title, onclick, more = {}) {
    const properties = {'data-state': stateOf(resource), 'aria-label': `${title}: ${nameOf(resource)}`, onclick};
    return h(`button.${kind}`, {...properties, ...more}, title);
}

function showButton(connection, show) {
    if (stateOf(show) === 'off') return stateButton('run.show', show, 'Start Show', () => switchOn(connection, show));
    // While the question stands, the show may end. Stopped once more, its last part would be cut short.
    const hasEnded = () => {
        const state = stateOf(connection.mirror.resources.get(pathOf(show)));
        return state === 'off' || (state === 'shutdown' && stateOf(show) !== 'shutdown');
    };
    return stateButton('run.show', show, 'Stop Show', () =>
        ask('Stop the show?', 'Recordings and streams that stop with the show will end.', 'Stop Show',
            () => hasEnded() || switchOff(connection, show)));
}

function liveButton(connection, resource) {
    return stateButton('live', resource, 'Live', () => connection.toggle(pathOf(resource)),
        {'aria-pressed': String(isRunning(resource))});
}

// A layer's only variant has no row: the layer's button is its own.
function layerCard(connection, layer) {
    const variants = connection.mirror.children(layer, 'variants');
    const current = variants.find(isRunning) ?? variants.find(({id}) => id === layer.relationships['edit-variant'].data?.id);
    const variantRow = variant => h('div.row.variant', {key: variant.id},
        names(nameOf(variant)), stateOf(variant) !== 'off' && status(variant), liveButton(connection, variant));
    return h('li.card', {key: layer.id},
        h('div.row', {},
            names(nameOf(layer),
                [status(layer), current && nameOf(current) !== nameOf(layer) && ` · ${nameOf(current)}`, trouble(layer)]),
            liveButton(connection, layer)),
        variants.length > 1 && variants.map(variantRow));
}

function layerSetCard(connection, set) {
    return h('li.card', {key: set.id}, h('div.row', {},
        names(nameOf(set), status(set)),
        stateButton('recall', set, 'Recall', () => connection.act(`${pathOf(set)}/recall`))));
}

function outputCard(connection, output) {
    const state = stateOf(output), name = nameOf(output);
    const stop = () => ask(`Stop “${name}”?`, 'It ends at once. The show goes on.', 'Stop', () => switchOff(connection, output));
    const button = isRunning(output)
        ? stateButton('run', output, 'Stop', stop, {disabled: state === 'shutdown'})
        : stateButton('run', output, 'Start', () => switchOn(connection, output));
    return h('li.card', {key: output.id}, h('div.row', {},
        icon(output.attributes.icon), names(name, [status(output), trouble(output)]), output.attributes['is-api-start-stoppable'] && button));
}

function surfacesPane(connection, show) {
    const card = surface => linkCard(linkTo(show.id, surface.id), icon('Grid'),
        names(surface.title, `${surface.gridWidth} × ${surface.gridHeight}`));
    const onclick = () => editSurface(show, Surface.create(connection, show));
    return pane('Surfaces',
        list(Surface.all(connection, show).map(card), 'A surface is a grid of your own buttons, for a tablet or a USB panel.'),
        h('button.add', {onclick}, icon('Plus'), 'New Surface'));
}

export function showPage(connection, show) {
    const cards = (type, card) => connection.mirror.children(show, type).map(each => card(connection, each));
    const picture = h('div.picture', {'data-state': stateOf(show)},
        connection.isOpen && h('program-picture', {key: show.id, path: `${pathOf(show)}/picture`}));
    return [
        bar({back: linkTo(), backTitle: 'All Shows', title: nameOf(show), detail: [status(show), trouble(show)]}, showButton(connection, show)),
        h('main.desk', {key: show.id},
            h('div.program', {}, pane('Program Output', picture)),
            h('div.stack', {},
                pane('Layer Stack', list(cards('layers', layerCard), 'This show has no layers.')),
                pane('Layer Sets', list(cards('layer-sets', layerSetCard), 'This show has no layer sets.'))),
            h('div.outputs', {},
                pane('Output Destinations', list(cards('output-destinations', outputCard), 'This show has no outputs.')),
                surfacesPane(connection, show))),
    ];
}
