import {API, Refusal, address, hasPassword, request, setPassword} from './api.js';
import {Mirror} from './Mirror.js';

const RETRY_TIME = 2000, OPENING_TIME = 5000, NOTICE_TIME = 6000;
const SILENCE_TIME = 8000; // the server says something every 3 s

// Keeps a mirror of the server true by following its socket, and sends what the user does.
export class Connection {
    // "connecting" at first, then "open", "lost", or "locked" until a password is given.
    state = 'connecting';
    reason = ''; // why it is lost or locked, if there is more to say
    notice = ''; // the last refusal, for a while
    mirror = new Mirror();

    #changed;
    #heard;
    #socket = null;
    #attempt = 0; // what an earlier one still does is dropped
    #work = Promise.resolve(); // reading, events and storing take turns
    #unsent = new Map(); // records by path, which count before the mirror's
    #retry;
    #silence;
    #heardAt = 0; // by the calendar, which goes on while a phone sleeps
    #serverTime = () => Number.MAX_SAFE_INTEGER; // in seconds; as long as it is unknown nothing is late
    #noticeTimer;

    // `changed` is called after what the user does or must know at once, `heard` after each piece of news from velaCast.
    constructor(changed, heard = changed) {
        this.#changed = changed;
        this.#heard = heard;
        addEventListener('offline', () => this.isOpen && this.connect());
        document.addEventListener('visibilitychange', () => document.hidden || this.#wakeUp());
    }

    get isOpen() {
        return this.state === 'open';
    }

    async connect() {
        const attempt = this.#end();
        try {
            await request('GET', `${API}/documents`, null, OPENING_TIME); // a socket that is refused doesn't tell why
            if (attempt === this.#attempt) this.#listen();
        } catch (error) {
            if (attempt === this.#attempt) this.#lose(error);
        }
    }

    unlock(password) {
        setPassword(password);
        return this.connect();
    }

    async act(path) {
        if (!this.isOpen) return;
        this.mirror.expect(path);
        try {
            await request('POST', `${path}?asked=${this.#serverTime()}`);
        } catch (error) {
            this.#report(error);
        }
    }

    // A press of a button that switches something: the other way than was seen.
    async toggle(path) {
        const wasOn = this.mirror.press(path);
        if (wasOn !== null) await this.act(`${path}/${wasOn ? 'setOff' : 'setLive'}`);
    }

    record(path) {
        return (this.#unsent.get(path) ?? {record: this.mirror.records.get(path)}).record;
    }

    // Shows at once and is sent in its turn; null deletes. What the server refuses is taken back.
    store(path, record) {
        if (!this.isOpen) return;
        const edit = {record};
        this.#unsent.set(path, edit);
        this.#changed();
        this.#inTurn(async () => {
            await request(record ? 'PUT' : 'DELETE', path, record).catch(error => this.#report(error));
            await this.mirror.readRecord(path);
            if (this.#unsent.get(path) === edit) this.#unsent.delete(path);
        });
    }

    tell(notice) {
        this.notice = notice;
        clearTimeout(this.#noticeTimer);
        if (notice) this.#noticeTimer = setTimeout(() => this.tell(''), NOTICE_TIME);
        this.#changed();
    }

    // A phone that has slept knows neither that its connection has ended nor that what it shows is old.
    #wakeUp() {
        if (this.state === 'locked' || Date.now() - this.#heardAt < SILENCE_TIME) return;
        if (this.isOpen) this.state = 'connecting';
        this.connect();
        this.#changed();
    }

    #listen() {
        const attempt = this.#attempt, mirror = new Mirror();
        const socket = this.#socket = new WebSocket(address(`${API}/socket`, {heartbeat: 1}).replace(/^http/, 'ws'));
        socket.onclose = () => this.#lose(new Refusal(0, ''));
        // A cable that is out ends no connection, and what the page shows grows old.
        const hear = () => {
            this.#heardAt = Date.now();
            clearTimeout(this.#silence);
            this.#silence = setTimeout(socket.onclose, SILENCE_TIME);
        };
        this.#retry = setTimeout(socket.onclose, OPENING_TIME);
        socket.onopen = () => {
            clearTimeout(this.#retry);
            hear();
            this.#inTurn(async () => {
                await mirror.readAll();
                if (attempt === this.#attempt) Object.assign(this, {mirror, state: 'open', reason: ''});
            });
        };
        socket.onmessage = message => {
            hear();
            const event = JSON.parse(message.data), heardAt = performance.now();
            if (event.time) this.#serverTime = () => event.time + (performance.now() - heardAt) / 1000;
            if (event.data) this.#inTurn(() => mirror.apply(event));
        };
    }

    #inTurn(job) {
        const attempt = this.#attempt;
        this.#work = this.#work.then(async () => {
            if (attempt !== this.#attempt) return;
            try {
                await job();
                this.#heard();
            } catch (error) {
                if (attempt === this.#attempt) this.#lose(error);
            }
        });
    }

    #report(error) {
        if (error.status !== 401) this.tell(error.message);
        if (error.status === 401 || error.status === 0) this.#lose(error);
    }

    #end() {
        clearTimeout(this.#retry);
        clearTimeout(this.#silence);
        if (this.#socket) Object.assign(this.#socket, {onopen: null, onmessage: null, onclose: null}).close();
        this.#socket = null;
        this.#work = Promise.resolve();
        this.#unsent.clear();
        return ++this.#attempt;
    }

    #lose(error) {
        this.#end();
        // velaCast's own hidden page has nobody to ask.
        if (error.status === 401 && !window.remoteSurfaceInteractor) {
            Object.assign(this, {state: 'locked', reason: hasPassword() ? error.message : ''});
        } else {
            Object.assign(this, {state: 'lost', reason: error.status ? error.message : ''});
            this.#retry = setTimeout(() => this.connect(), RETRY_TIME);
        }
        this.#changed();
    }
}
