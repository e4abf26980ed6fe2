import {API, read} from './api.js';
import {isRunning} from './states.js';

export const SURFACE_PREFIX = 'live.vela.remote-control.canvases.';

export const REACTION_TIME = 700; // ms: nobody is quicker
export const DOUBLE_CLICK = 400; // ms between its halves, at most
const PATIENCE = 1000; // ms; what comes later than that follows from no press

// The collections below each type that the pages need. No event tells of those that come with their parent.
const CHILDREN = {
    documents: ['layers', 'layer-sets', 'output-destinations', 'sources', 'data-store'],
    layers: ['variants'],
};

export const pathOf = resource => resource.links.self;
export const showPath = id => `${API}/documents/${encodeURIComponent(id)}`;

// All that a request there may change: a whole layer, say, or with a layer set or the show itself, anything.
const reachOf = path => path.match(/^.+\/documents\/[^/]+\/(?!layer-sets\/)[^/]+\/[^/]+/)?.[0] ?? API;

// What the server has, by path: the resources of the open shows, and the records of their surfaces.
export class Mirror {
    resources = new Map();
    records = new Map();
    #showPaths = new Set(); // in the server's order
    #asked = new Map(); // when the user last asked for something, by its reach
    #news = new Map(); // what somebody else has switched, by path: when, and whether it ran before
    #pressed = {}; // the last switch: its path, when, and whether it ran

    get shows() {
        return [...this.#showPaths].map(path => this.resources.get(path)).filter(Boolean);
    }

    // In the parent's order.
    children(parent, type) {
        const listed = parent.relationships?.[type]?.data ?? [];
        return listed.map(({id}) => this.child(parent, type, id)).filter(Boolean);
    }

    child(parent, type, id) {
        return this.resources.get(`${pathOf(parent)}/${type}/${encodeURIComponent(id)}`);
    }

    // Somebody presses the switch of what lies there: whether it ran when they made up their mind. Nobody reacts at once
    // to a change that came from elsewhere, but whoever has asked for something since has looked. Null for the second half
    // of a double click. A panel's keys are played in rhythm, though: pressed again at once, that of a layer means the
    // opposite of the press before, whose news may still be on their way.
    press(path) {
        const now = performance.now(), last = this.#pressed, isAgain = last.path === path && now - last.at < DOUBLE_CLICK;
        const resource = this.resources.get(path), news = this.#news.get(path);
        const isUnseen = now - news?.at < REACTION_TIME && news.at > this.#askedAt(path);
        const ran = isAgain ? !last.ran : isUnseen ? news.ranBefore : Boolean(resource) && isRunning(resource);
        this.#pressed = {path, at: now, ran};
        const isPlayed = window.velaCastPanel && path.includes('/layers/');
        return isAgain && !isPlayed ? null : ran;
    }

    // The user asks for something there, and expects what follows from it.
    expect(path) {
        this.#asked.set(reachOf(path), performance.now());
    }

    async readAll() {
        await this.#readCollection(`${API}/documents`);
    }

    async apply({event, data}) {
        if (event === 'removed') return this.#remove(pathOf(data));
        await this.#take(data, event === 'added');
    }

    async readRecord(path) {
        const record = await read(path);
        record ? this.records.set(path, record) : this.records.delete(path);
    }

    async #readCollection(path) {
        const members = (await read(path))?.data ?? [];
        await Promise.all(members.map(member => this.#take(member, true)));
    }

    async #take(resource, withChildren) {
        const path = pathOf(resource);
        if (resource.type === 'data-store') return resource.id.startsWith(SURFACE_PREFIX) && this.readRecord(path);
        if (resource.type === 'documents') this.#showPaths.add(path);
        const below = withChildren ? CHILDREN[resource.type] ?? [] : [];
        await Promise.all(below.map(type => this.#readCollection(`${path}/${type}`)));
        this.#noteSwitch(path, resource);
        this.resources.set(path, resource); // last, so that nothing is shown by halves
    }

    #askedAt(path) {
        return Math.max(...[reachOf(path), API].map(reach => this.#asked.get(reach) ?? -Infinity));
    }

    #noteSwitch(path, resource) {
        const known = this.resources.get(path), now = performance.now();
        if (!known || isRunning(known) === isRunning(resource) || now - this.#askedAt(path) < PATIENCE) return;
        const isStepOfLast = now - this.#news.get(path)?.at < REACTION_TIME;
        if (!isStepOfLast) this.#news.set(path, {at: now, ranBefore: isRunning(known)});
    }

    #remove(path) {
        for (const known of [this.resources, this.records, this.#showPaths, this.#asked, this.#news])
            for (const key of known.keys()) if (key === path || key.startsWith(`${path}/`)) known.delete(key);
    }
}
