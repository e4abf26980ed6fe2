// Requests to velaCast, with the password.

export const API = '/api/v1';

const LOGIN_KEY = 'velaCastLogin';
const TIME_LIMIT = {GET: 20000, other: 40000}; // stopping a recording waits for its file

// The server's answer was an error. The status is 0 when there was no answer.
export class Refusal extends Error {
    constructor(status, description) {
        super(description);
        this.status = status;
    }
}

// Where the browser stores nothing, the password lasts as long as the page.
function storage(use) {
    try {
        return use(sessionStorage);
    } catch {
        return null;
    }
}

// Name and value of the query with which each request shows the password.
let login = parsed(storage(kept => kept.getItem(LOGIN_KEY)));

export const hasPassword = () => login !== null;

export function setPassword(text, name = 'pw') {
    login = [name, text];
    storage(kept => kept.setItem(LOGIN_KEY, JSON.stringify(login)));
}

// A code that was scanned brings the password behind the address, where it must not stay. velaCast itself brings a
// ticket, for which there is the password's digest, once.
const given = location.hash.match(/\?(pw|ticket)=([^&]*)$/);
if (given) history.replaceState(null, '', location.hash.slice(0, given.index));
if (given?.[1] === 'pw') setPassword(decodeURIComponent(given[2]));
const entry = given?.[1] === 'ticket' && enter(given[2]);

async function enter(ticket) {
    try {
        const answer = await fetch(`${API}/password-digest`, {headers: {'X-VelaCast-Ticket': ticket}});
        if (answer.ok) setPassword((await answer.json()).digest, 'pwSHA256');
    } catch {
        // Then the user is asked for the password.
    }
}

export function address(path, query = {}) {
    const url = new URL(location.origin + path);
    for (const [name, value] of Object.entries(query)) url.searchParams.set(name, value);
    if (window.velaCastPasswordSHA256) url.searchParams.set('pwSHA256', window.velaCastPasswordSHA256);
    else if (hasPassword()) url.searchParams.set(...login);
    return url.href;
}

function parsed(text) {
    try {
        return JSON.parse(text);
    } catch {
        return null;
    }
}

// Answers the JSON of the answer, or null when it is none. Throws a Refusal.
export async function request(method, path, body, patience = TIME_LIMIT[method] ?? TIME_LIMIT.other) {
    const limit = new AbortController();
    const timer = setTimeout(() => limit.abort(), patience);
    const headers = {};
    if (body) headers['Content-Type'] = 'application/json';
    // Only where velaCast itself presses for a panel.
    if (window.velaCastPanel) headers['X-VelaCast-Panel'] = window.velaCastPanel;
    const content = {headers, ...body && {body: JSON.stringify(body)}};
    let answer, json;
    await entry;
    try {
        answer = await fetch(address(path), {method, signal: limit.signal, cache: 'no-store', ...content});
        json = parsed(await answer.text());
    } catch {
        throw new Refusal(0, 'velaCast does not answer.');
    } finally {
        clearTimeout(timer);
    }
    if (!answer.ok) throw new Refusal(answer.status, json?.errors?.[0]?.description ?? answer.statusText);
    return json;
}

// Null for what isn't there, or no longer.
export async function read(path) {
    try {
        return await request('GET', path);
    } catch (error) {
        if (error.status === 404) return null;
        throw error;
    }
}
