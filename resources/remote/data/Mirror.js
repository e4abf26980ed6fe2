import {API, read} from './api.js';

export const SURFACE_PREFIX = 'live.vela.remote-control.canvases.';

// The collections below each type that the pages need. No event tells of those that come with their parent.
const CHILDREN = {
    documents: ['layers', 'layer-sets', 'output-destinations', 'sources', 'data-store'],
    layers: ['variants'],
};

export const pathOf = resource => resource.links.self;
export const showPath = id => `${API}/documents/${encodeURIComponent(id)}`;

// What the server has, by path: the resources of the open shows, and the records of their surfaces.
export class Mirror {
    resources = new Map();
    records = new Map();
    #showPaths = new Set(); // in the server's order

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
        this.resources.set(path, resource); // last, so that nothing is shown by halves
    }

    #remove(path) {
        for (const known of [this.resources, this.records, this.#showPaths])
            for (const key of known.keys()) if (key === path || key.startsWith(`${path}/`)) known.delete(key);
    }
}
