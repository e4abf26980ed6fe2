import {SURFACE_PREFIX, pathOf} from './Mirror.js';
import {LIVE_STATES, nameOf, stateOf} from './states.js';

export const LARGEST_GRID = 32;

const UNTITLED = 'Untitled Control Surface';
const recordPath = (show, id) => `${pathOf(show)}/data-store/${encodeURIComponent(SURFACE_PREFIX + id)}`;
const text = value => (typeof value === 'string' ? value : '');
const isGridSide = value => Number.isInteger(value) && value >= 1 && value <= LARGEST_GRID;

// A source's id begins with the number of its show. Last week's show had another one, and its surfaces are this one's too.
const inShow = (show, target) =>
    target.replace(/^sources\/\d+-(?=[^/]{36}(\/|$))/, `sources/${pathOf(show).split('/').pop()}-`);

const overlap = (a, b) => a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.height && b.y < a.y + a.height;

function liesIn({gridWidth, gridHeight}, {x, y, width, height}) {
    return [x, y, width, height].every(Number.isInteger) && x >= 0 && y >= 0 && width >= 1 && height >= 1 &&
        x + width <= gridWidth && y + height <= gridHeight;
}

function listedIdentifiers(connection, show) {
    const listed = connection.record(recordPath(show, 'index'))?.canvases;
    return Array.isArray(listed) ? listed.filter(id => typeof id === 'string') : [];
}

// A grid of buttons as it stands now in a show's data store. Every edit is stored at once; one that answers false has
// no room. A show may come from anybody, so nothing in a record is taken on trust.
export class Surface {
    #connection;
    #canvas;

    // Null when there is none that can be read.
    static find(connection, show, id) {
        const canvas = connection.record(recordPath(show, id))?.canvas;
        return isGridSide(canvas?.gridWidth) && isGridSide(canvas.gridHeight) ? new Surface(connection, show, id, canvas) : null;
    }

    static all(connection, show) {
        return listedIdentifiers(connection, show).map(id => Surface.find(connection, show, id)).filter(Boolean);
    }

    // Answers its identifier.
    static create(connection, show) {
        const id = crypto.getRandomValues(new Uint32Array(1))[0].toString(16).padStart(8, '0');
        const canvas = {id, title: UNTITLED, gridWidth: 4, gridHeight: 4, createdAt: new Date().toISOString(), buttons: []};
        connection.store(recordPath(show, 'index'), {canvases: [...listedIdentifiers(connection, show), id]});
        connection.store(recordPath(show, id), {canvas});
        return id;
    }

    constructor(connection, show, id, canvas) {
        this.#connection = connection;
        this.#canvas = canvas;
        Object.assign(this, {show, id, gridWidth: canvas.gridWidth, gridHeight: canvas.gridHeight, buttons: []});
        this.writtenTitle = text(canvas.title);
        this.title = this.writtenTitle || UNTITLED;
        for (const stored of Array.isArray(canvas.buttons) ? canvas.buttons : [])
            if (stored && this.hasRoomFor(stored))
                this.buttons.push({...stored, text: text(stored.text), target: inShow(show, text(stored.target)), action: text(stored.action)});
    }

    buttonAt(x, y) {
        return this.buttons.find(button => overlap(button, {x, y, width: 1, height: 1}));
    }

    hasRoomFor(place, instead = null) {
        return liesIn(this, place) && !this.buttons.some(button => button !== instead && overlap(button, place));
    }

    // Undefined when it is gone.
    targetOf(button) {
        return this.#connection.mirror.resources.get(this.#below(button.target));
    }

    // What somebody has written, or else the present name of the target, which may have had another when it was chosen.
    textOf(button) {
        const target = button.text === button.name && this.targetOf(button);
        return target ? nameOf(target) : button.text;
    }

    liveStateOf(button) {
        return Math.max(0, LIVE_STATES.indexOf(button.action ? stateOf(this.targetOf(button)) : 'off'));
    }

    press(button) {
        const target = this.#below(button.target), path = this.#below(button.target, button.action);
        if (!button.action || !path) return;
        button.action === 'toggleLive' ? this.#connection.toggle(target) : this.#connection.act(path);
    }

    // Of title or grid.
    change(changes) {
        const canvas = {...this.#canvas, buttons: this.buttons, ...changes};
        if (!isGridSide(canvas.gridWidth) || !isGridSide(canvas.gridHeight)) return false;
        if (!canvas.buttons.every(button => liesIn(canvas, button))) return false;
        this.#connection.store(recordPath(this.show, this.id), {canvas});
        return true;
    }

    addButton(x, y) {
        const button = {x, y, width: 1, height: 1, text: '', target: '', action: ''};
        return this.hasRoomFor(button) && this.change({buttons: [...this.buttons, button]});
    }

    changeButton(button, changes) {
        const changed = {...button, ...changes};
        return this.hasRoomFor(changed, button) &&
            this.change({buttons: this.buttons.map(each => (each === button ? changed : each))});
    }

    removeButton(button) {
        this.change({buttons: this.buttons.filter(each => each !== button)});
    }

    delete() {
        const canvases = listedIdentifiers(this.#connection, this.show).filter(id => id !== this.id);
        this.#connection.store(recordPath(this.show, 'index'), {canvases});
        this.#connection.store(recordPath(this.show, this.id), null);
    }

    // Null for a path that would lead out of the show.
    #below(...paths) {
        const parts = paths.flatMap(path => path.split('/')).filter(Boolean);
        if (parts.some(part => part === '.' || part === '..')) return null;
        return [pathOf(this.show), ...parts.map(encodeURIComponent)].join('/');
    }
}
