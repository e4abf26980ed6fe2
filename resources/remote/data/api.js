// Requests to velaCast, with the password.

export const API = '/api/v1';

const PASSWORD_KEY = 'velaCastPassword';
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

let password = storage(kept => kept.getItem(PASSWORD_KEY));

export const hasPassword = () => password !== null;

export function setPassword(text) {
    password = text;
    storage(kept => kept.setItem(PASSWORD_KEY, text));
}

// A code that was scanned, and velaCast itself, bring the password behind the address. It must not stay there.
const given = location.hash.match(/\?pw=([^&]*)$/);
if (given) {
    setPassword(decodeURIComponent(given[1]));
    history.replaceState(null, '', location.hash.slice(0, given.index));
}

export function address(path, query = {}) {
    const url = new URL(location.origin + path);
    for (const [name, value] of Object.entries(query)) url.searchParams.set(name, value);
    if (window.velaCastPasswordSHA256) url.searchParams.set('pwSHA256', window.velaCastPasswordSHA256);
    else if (hasPassword()) url.searchParams.set('pw', password);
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
export async function request(method, path, body) {
    const limit = new AbortController();
    const timer = setTimeout(() => limit.abort(), TIME_LIMIT[method] ?? TIME_LIMIT.other);
    const content = body && {body: JSON.stringify(body), headers: {'Content-Type': 'application/json'}};
    let answer, json;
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
