// A surface, to be pressed or edited.
import {LIVE_STATES, obstacleOf, stateInWords} from '../data/states.js';
import {SurfaceEditor} from './SurfaceEditor.js';
import {h} from './dom.js';
import {bar, linkTo, status, trouble} from './parts.js';

let editor = null;

export function editSurface(show, id) {
    editor = new SurfaceEditor(linkTo(show.id, id));
    location.hash = editor.link;
}

addEventListener('hashchange', () => {
    if (editor?.link !== location.hash) editor = null;
});

function key(surface, button, index) {
    const target = surface.targetOf(button);
    const detail = !button.action ? 'No job' : target ? obstacleOf(target) || stateInWords(target)
        : button.target.includes('/filters/') ? '' : 'Missing';
    const behaviour = editor?.behaviourOf(surface, button) ?? {onclick: () => surface.press(button)};
    const properties = {
        'key': index, 'data-state': LIVE_STATES[surface.liveStateOf(button)], 'data-idle': !button.action || !target,
        'css': editor?.placeOf(surface, button) ?? {x: button.x, y: button.y, width: button.width, height: button.height},
    };
    return h('button.key', {...properties, ...behaviour},
        h('span.text', {}, surface.textOf(button) || 'Button'), h('span.detail', {}, detail), editor && h('span.handle'));
}

function freeCells(surface) {
    const cells = [];
    for (let y = 0; y < surface.gridHeight; y++)
        for (let x = 0; x < surface.gridWidth; x++) {
            if (surface.buttonAt(x, y)) continue;
            const place = {key: `${x} ${y}`, css: {x, y, width: 1, height: 1}};
            const label = `Add a button in column ${x + 1}, row ${y + 1}`;
            cells.push(editor ? h('button.cell', {...place, 'aria-label': label, 'onclick': () => editor.add(surface, x, y)})
                : h('div.cell', place));
        }
    return cells;
}

export function surfacePage(connection, surface, redraw) {
    const {show} = surface;
    if (editor) editor.redraw = redraw;
    const onclick = () => {
        editor = editor ? null : new SurfaceEditor(location.hash);
        redraw();
    };
    const head = {back: linkTo(show.id), backTitle: 'Back to the Show', title: surface.title,
                  detail: [status(show), ` · ${show.attributes.name}`, trouble(show)]};
    const grid = h('div.grid', {'data-editing': editor !== null, 'css': {columns: surface.gridWidth, rows: surface.gridHeight}},
        surface.buttons.map((button, index) => key(surface, button, index)), freeCells(surface));
    return [
        bar(head, h('button.edit', {'data-on': editor !== null, onclick}, editor ? 'Done' : 'Edit')),
        h('main.surface', {}, h('div.board', {}, grid), editor?.inspector(connection, surface)),
    ];
}
