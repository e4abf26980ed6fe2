// Two phones, a script and the operator in one show. Started by trials/together, which says where each of them is.
// Nothing here knows how the program does it: what happens on air must follow from somebody's finger, and what Ctrl+Z
// takes back must be what was done at the window.
const {execFile, spawn} = require('node:child_process');
const {promisify} = require('node:util');
const path = require('node:path');
const {chromium} = require('playwright-core');

const run = promisify(execFile);
const HOST = 'http://127.0.0.1:8989', FROM_OUTSIDE = 'http://10.0.0.1:8989';
const LENGTH = (process.env.TOGETHER_SECONDS ?? 300) * 1000;
const OLD = 10000; // ms: for so long a phone may show what is no longer true
const THEIRS = ['Camera 1', 'Camera 2', 'Camera 3', 'Names']; // what the phones switch
const begin = Date.now();
let isOver = false;

const sleep = ms => new Promise(resolve => setTimeout(resolve, ms));
const between = (least, most) => least + Math.random() * (most - least);
const one = list => list[Math.floor(Math.random() * list.length)];
const counts = {};
const count = (what, number = 1) => (counts[what] = (counts[what] ?? 0) + number);
const say = (...words) => console.log(`${((Date.now() - begin) / 1000).toFixed(1).padStart(7)}`, ...words);
const faults = [];
function fault(...words) {
    faults.push(words.join(' '));
    say('FAULT', ...words);
    run('scrot', [`fault-${faults.length}.png`]).catch(() => {});
    for (const phone of phones) phone.page?.screenshot({path: `fault-${faults.length}-phone${phone.number}.png`}).catch(() => {});
}

async function api(method, address, body) {
    const answer = await fetch(HOST + address, {method, body: body && JSON.stringify(body)});
    const text = await answer.text();
    if (!answer.ok) throw Error(`${method} ${address}: ${text}`);
    return text ? JSON.parse(text).data : null;
}
let D;

// ---- What is true

const isRunning = state => state === 'startup' || state === 'live';
let layers = []; // as they lie: {id, name, link, isOff, runs, variants}
const changes = []; // {name, runs, at}: of what is on air
const causes = []; // {name, runs, at, who}: what somebody has asked for

async function look() {
    const now = (await api('GET', `${D}/layers`)).map(({id, attributes, links, relationships}) => ({
        id, name: attributes.name, link: links.self, isOff: attributes['live-state'] === 'off',
        runs: isRunning(attributes['live-state']), variants: relationships.variants.data.length,
    }));
    for (const layer of now) {
        const before = layers.find(({id}) => id === layer.id);
        if (before && before.runs !== layer.runs) didSwitch(layer);
    }
    return (layers = now);
}

function didSwitch({name, runs}) {
    const at = Date.now(), change = {name, runs, at};
    changes.push(change);
    const fits = causes.filter(each => each.name === name && each.runs === runs && each.at > at - 45000);
    const age = fits.length ? at - Math.max(...fits.map(each => each.at)) : Infinity;
    if (age < 5500) return count('switched by who meant it');
    if (age < Infinity) return fault(`"${name}" went ${runs ? 'on' : 'off'} ${age / 1000} s after anybody had asked for it`);
    fault(`"${name}" went ${runs ? 'on' : 'off'}, which nobody had asked for: ${JSON.stringify(causes.slice(-6))}`);
}

async function watch() {
    while (!isOver) {
        await look();
        await sleep(100);
    }
}

// ---- Phones

const phones = [];
let areHandsOff = false; // so that what the operator has done to their layers can be told
let longestOld = 0;

class Phone {
    constructor(number) {
        Object.assign(this, {number, wrongSince: new Map(), shown: null});
    }

    async open() {
        this.browser = await chromium.launch({executablePath: `${process.cwd()}/phone-${this.number}`});
        const context = await this.browser.newContext({viewport: {width: 390, height: 1500}, isMobile: true, hasTouch: true});
        this.page = await context.newPage();
        this.page.on('pageerror', error => fault(`phone ${this.number}: ${error.stack}`));
        await this.page.goto(`${FROM_OUTSIDE}/#/documents/${path.basename(D)}`);
        await this.page.getByRole('button', {name: `Live: ${THEIRS[0]}`, exact: true}).waitFor();
    }

    // The rows of the page or the keys of a surface, by what is written on them.
    async see() {
        const shown = await this.page.evaluate(() => {
            const middle = each => {
                const {x, y, width, height} = each.getBoundingClientRect();
                return {x: x + width / 2, y: y + height / 2};
            };
            const name = each => (each.matches('.key') ? each.querySelector('.text').textContent : each.ariaLabel.slice(6));
            return {
                isLost: Boolean(document.querySelector('.lost, main.message')),
                buttons: [...document.querySelectorAll('.stack .card > .row:first-child > .live, .key')].map(each =>
                    ({name: name(each), state: each.dataset.state, ...middle(each)})),
            };
        });
        this.check(shown);
        return (this.shown = shown);
    }

    // Whatever it says is true, or marked as old.
    check({isLost, buttons}) {
        for (const {name, state} of buttons) {
            const layer = layers.find(each => each.name === name);
            if (isLost || !layer || layer.runs === isRunning(state)) {
                this.wrongSince.delete(name);
                continue;
            }
            const since = this.wrongSince.get(name) ?? Date.now(), age = Date.now() - since;
            this.wrongSince.set(name, since);
            longestOld = Math.max(longestOld, age);
            if (age > OLD) {
                fault(`phone ${this.number} has said for ${age / 1000} s that "${name}" is ${state}`);
                this.wrongSince.delete(name);
            }
        }
    }

    async watch() {
        while (!isOver) {
            await this.see().catch(error => isOver || fault(`phone ${this.number}: ${error.message}`));
            await sleep(200);
        }
    }

    // A finger takes a while to come down where the button was, and goes on tapping while nothing happens.
    async tap() {
        while (areHandsOff) await sleep(50);
        this.isTapping = true;
        await this.tapAndWait().finally(() => (this.isTapping = false));
    }

    async tapAndWait() {
        let lookedAt = Date.now();
        const {buttons} = await this.see();
        const aim = one(buttons.filter(({name}) => THEIRS.includes(name)));
        if (!aim) return;
        do {
            if (this.shown.isLost) lookedAt = Date.now();
            await this.see();
            const seen = this.shown.buttons.find(({name}) => name === aim.name)?.state ?? aim.state;
            await sleep(between(120, 350));
            if (Date.now() - lookedAt > 450) return; // whoever takes longer looks again
            // Without a connection a tap must do nothing, also later.
            if (this.shown.isLost) count('taps without a connection');
            else causes.push({name: aim.name, runs: !isRunning(seen), at: Date.now(), who: `phone ${this.number}`});
            await this.page.touchscreen.tap(aim.x, aim.y);
            count('taps');
            await sleep(between(300, 700));
        } while (this.shown.isLost && !isOver && !areHandsOff);
    }

    async use() {
        let turn = 0;
        while (!isOver) {
            await sleep(between(800, 6000));
            await this.tap().catch(error => isOver || fault(`phone ${this.number}: ${error.message}`));
            if (this.number === 3 && ++turn % 40 === 0 && !this.shown.isLost) await this.turnPage();
        }
    }

    async turnPage() {
        const show = `#/documents/${path.basename(D)}`;
        await this.page.evaluate(there => (location.hash = location.hash === there ? `${there}/desk` : there), show);
        await sleep(1000);
        count('pages turned');
    }
}

async function laySurface() {
    const place = id => `${D}/data-store/live.vela.remote-control.canvases.${id}`;
    const buttons = THEIRS.map((name, x) =>
        ({x, y: 0, width: 1, height: 1, text: name, target: `layers/${layers.find(each => each.name === name).id}`, action: 'toggleLive'}));
    await api('PUT', place('index'), {canvases: ['desk']});
    await api('PUT', place('desk'), {canvas: {id: 'desk', title: 'Desk', gridWidth: 4, gridHeight: 2, buttons}});
}

// ---- The script. It counts in a text, and deletes or writes what it is told.

const SCRIPT = `
import http.client, json, sys, threading, time
def ask(method, path, body=None):
    way = http.client.HTTPConnection("10.0.0.1", 8989, timeout=3)
    way.request(method, path, body and json.dumps(body))
    answer = way.getresponse()
    answer.read()
    way.close()
    return answer.status
def write():
    number = 0
    while True:
        number += 1
        try: ask("PATCH", sys.argv[1], {"input-values": {"hyGroup_Text__Subtitle": str(number)}})
        except OSError: pass
        time.sleep(1)
threading.Thread(target=write, daemon=True).start()
for line in sys.stdin:
    try: print(ask(*json.loads(line)), flush=True)
    except OSError as error: print(error, flush=True)
`;
let script;
function startScript(variant) {
    script = spawn(`${process.cwd()}/at-4`, ['python3', '-c', SCRIPT, variant], {stdio: ['pipe', 'pipe', 'inherit']});
}
async function tellScript(...request) {
    const answer = new Promise(resolve => script.stdout.once('data', data => resolve(String(data).trim())));
    script.stdin.write(`${JSON.stringify(request)}\n`);
    return answer;
}

// ---- The operator, whose rows are 52 points high

async function x(...words) {
    const split = words.flatMap(word => String(word).split(' '));
    // A busy display refuses a connection now and then.
    for (let tries = 0; ; tries++, await sleep(200))
        try {
            return await run('xdotool', split);
        } catch (error) {
            if (tries > 20 || !/open display/.test(error.message)) throw error;
        }
}
const click = async (left, top) => x('mousemove', left, top, 'sleep 0.1 click 1 sleep 0.3');
const rowOf = ({id}) => 123 + 52 * layers.findIndex(layer => layer.id === id);
const mine = () => layers.filter(({name}) => /^(Window|Titles|Guests)/.test(name));

// What belongs to the operator, by place. "order" lists the layers.
async function state() {
    await look();
    const found = {order: mine().map(({id}) => id).join(' ')};
    await Promise.all(mine().map(async ({id, link, runs, variants, name}) => {
        const [first] = await api('GET', `${link}/variants`).catch(() => []);
        if (first) Object.assign(found, {[`${id} runs`]: runs, [`${id} variants`]: variants, [`${id} name`]: name,
                                         [`${id} title`]: first.attributes['input-values'].hyGroup_Text__Title});
    }));
    for (const name of THEIRS) found[`${name} runs`] = layers.find(layer => layer.name === name).runs;
    return found;
}
const differences = (a, b) => [...new Set([...Object.keys(a), ...Object.keys(b)])].filter(key => a[key] !== b[key]);
const isMine = key => !THEIRS.some(name => key === `${name} runs`);

async function settles(isRight) {
    for (const end = Date.now() + 8000; Date.now() < end; await sleep(150)) {
        const now = await state();
        if (isRight(now)) return now;
    }
    return null;
}

const ask = (layer, runs, who) => causes.push({name: layer.name, runs, at: Date.now(), who});
let written = 0;
const DEEDS = {
    async duplicates() {
        if (mine().length > 7) return DEEDS.deletes();
        await click(420, rowOf(one(mine().slice(0, -1))));
        await x('key ctrl+d');
    },
    async deletes() {
        const off = mine().filter(({isOff, name}) => isOff && name !== 'Guests');
        if (mine().length < 3 || !off.length) return DEEDS.types();
        await click(420, rowOf(one(off)));
        await click(547, 83);
    },
    async types() {
        await click(420, rowOf(one(mine().slice(0, -1))));
        await click(839, 600);
        await x('key ctrl+a sleep 0.1 type --delay 30', `Operator${++written}`);
        await x('key Return');
    },
    async switches() {
        const layer = one(mine());
        ask(layer, !layer.runs, 'operator');
        await click(548, rowOf(layer));
    },
    async switchesTheirs() { // which a phone may switch, too
        const name = one(THEIRS), layer = layers.find(each => each.name === name);
        ask(layer, !layer.runs, 'operator');
        await click(548, rowOf(layer));
    },
    async addsAVariant() {
        const guests = layers.at(-1);
        if (guests.variants > 3) return DEEDS.types();
        await click(420, rowOf(guests));
        await x('key ctrl+shift+d');
    },
    async drags() {
        if (mine().length < 3) return DEEDS.types(); // the last one lies below, with its variants
        const from = rowOf(mine()[0]), to = rowOf(mine()[1]) + 22;
        await x('mousemove 420', from, 'sleep 0.2 mousedown 1');
        for (let step = 1; step <= 8; step++) await x('mousemove 420', Math.round(from + (to - from) * step / 8), 'sleep 0.05');
        await x('sleep 0.4 mouseup 1');
    },
};
const FROM_ELSEWHERE = {
    async deletes() {
        const off = mine().filter(({isOff, name}) => isOff && name !== 'Guests');
        return mine().length > 2 && off.length ? tellScript('DELETE', one(off).link) : null;
    },
    async writes() {
        const layer = one(mine().slice(0, -1)), [variant] = await api('GET', `${layer.link}/variants`);
        return tellScript('PATCH', variant.links.self, {'input-values': {hyGroup_Text__Title: `Script${++written}`}});
    },
};

// Each step: {name, fields: {key: [before, after]}}. What others have changed since is no longer the step's.
async function work(steps) {
    const isMineToDo = Math.random() < 0.8 || cables.has('machine') || cables.has('place4');
    const name = one(Object.keys(isMineToDo ? DEEDS : FROM_ELSEWHERE));
    areHandsOff = name === 'switchesTheirs';
    while (areHandsOff && phones.some(phone => phone.isTapping)) await sleep(50);
    if (areHandsOff) await sleep(1500);
    const before = await state(), began = Date.now();
    const answer = await (isMineToDo ? DEEDS : FROM_ELSEWHERE)[name]();
    if (answer && !/^20/.test(answer)) fault(`the script ${name}: ${answer}`);
    await sleep(1200);
    const after = await state();
    areHandsOff = false;
    const operated = causes.findLast(each => each.who === 'operator' && each.at >= began)?.name;
    const changed = differences(before, after).filter(key => isMine(key) || key === `${operated} runs`);
    if (!changed.length) {
        if (isMineToDo && name !== 'drags') fault(`the operator ${name}, and nothing happens`);
        return count(`${name}: nothing happened`);
    }
    const fields = Object.fromEntries(changed.map(key => [key, [before[key], after[key]]]));
    count(isMineToDo ? `operator ${name}` : `script ${name}`);
    if (!isMineToDo && name === 'writes') {
        for (const step of steps) for (const key of changed) delete step.fields[key];
        return;
    }
    if (process.env.TOGETHER_TELLS) say(isMineToDo ? 'operator' : 'script', name, JSON.stringify(fields));
    steps.push({name: `${isMineToDo ? 'operator' : 'script'} ${name}`, fields, at: Date.now()});
}

// Others' switching overtakes a step.
function isOvertaken(step, key) {
    const name = key.replace(/ runs$/, '');
    return !isMine(key) && causes.some(each => each.name === name && each.who !== 'operator' && each.at > step.at - 1500);
}

async function takeBack(steps, key, from, to) {
    const done = [];
    for (const step of steps.toReversed()) {
        const before = await state();
        const fields = Object.entries(step.fields).filter(([field]) => !isOvertaken(step, field));
        for (const [field, values] of Object.entries(step.fields))
            if (field.endsWith(' runs')) {
                const id = field.slice(0, -5);
                causes.push({name: layers.find(layer => layer.id === id)?.name ?? id, runs: values[to], at: Date.now(), who: 'operator'});
            }
        await x('key', key);
        const wanted = Object.fromEntries(fields.map(([field, values]) => [field, values[to]]));
        const isRight = now => fields.every(([field]) => now[field] === wanted[field]);
        await sleep(300);
        const after = await settles(isRight);
        if (!after) {
            const now = await state();
            fault(`${key} did not take back "${step.name}": ${JSON.stringify({step, wanted, before, now})}`);
            return null;
        }
        const cameOrWent = field => `${field.split(' ')[0]} name` in before !== `${field.split(' ')[0]} name` in after;
        const touched = differences(before, after).filter(field => isMine(field) && !(field in step.fields) && !cameOrWent(field));
        if (touched.length)
            fault(`${key} of "${step.name}" also changed ${JSON.stringify(touched.map(field => [field, before[field], after[field]]))}`);
        count(fields.length ? `${key} of ${step.name}` : `${key} passed over what others had changed`);
        done.push(step);
    }
    return done;
}

async function operate() {
    while (!isOver) {
        const steps = [], number = Math.round(between(3, 18));
        while (steps.length < number && !isOver) {
            await work(steps);
            await sleep(between(200, 3000));
        }
        say(`${steps.length} steps, ${steps.filter(({name}) => name.startsWith('script')).length} of them the script's`);
        const undone = await takeBack(steps, 'ctrl+z', 1, 0);
        if (!undone) await refurnish();
        await sleep(1000); // a press right after a change means what was seen before
        count('rounds');
    }
}

// ---- The network

const cables = new Set(); // that are out

async function cut() {
    const bridge = (...words) => run('nsenter', ['-t', process.env.SWITCH, '-n', 'ip', 'link', 'set', ...words]);
    while (!isOver) {
        await sleep(between(60000, 180000));
        if (isOver) return;
        const cable = one(['machine', 'machine', 'place2', 'place3', 'place4']), isSilent = Math.random() < 0.7;
        const length = one([2, 6, 12, 25, 60]);
        cables.add(cable);
        say(`${cable} is cut ${isSilent ? 'silently ' : ''}for ${length} s`);
        await bridge(cable, ...(isSilent ? ['nomaster'] : ['down']));
        await sleep(length * 1000);
        await bridge(cable, ...(isSilent ? ['master', 'net'] : ['up']));
        say(`${cable} is back`);
        setTimeout(() => cables.delete(cable), 5000);
        count('cuts');
    }
}

// ---- The evening

async function furnish() {
    for (const [index, name] of ['Window', 'Titles', ...THEIRS, 'Score', 'Guests'].entries())
        await api('POST', `${D}/layers`, {layerType: 'com.nemba.marbeck.layer.lowerthirds', name, index});
    await look();
}

// After a fault the model begins anew.
async function refurnish() {
    for (const {link, name} of mine()) if (name !== 'Guests') await api('DELETE', link);
    for (const [index, name] of ['Window', 'Titles'].entries())
        await api('POST', `${D}/layers`, {layerType: 'com.nemba.marbeck.layer.lowerthirds', name, index});
    await look();
}

(async () => {
    D = (await api('GET', '/api/v1/documents'))[0].links.self;
    await furnish();
    await laySurface();
    startScript((await api('GET', `${layers.find(({name}) => name === 'Score').link}/variants`))[0].links.self);
    phones.push(new Phone(2), new Phone(3));
    await Promise.all(phones.map(phone => phone.open()));
    await Promise.all(phones.map(phone => phone.see()));
    say('Everybody is here');
    setTimeout(() => (isOver = true), LENGTH);
    cut();
    await Promise.all([watch(), operate(), ...phones.flatMap(phone => [phone.watch(), phone.use()])]);
    say(JSON.stringify(counts, null, 1));
    say(`A phone showed something old for ${longestOld / 1000} s at most. ${faults.length} faults`);
    script.kill();
    await Promise.all(phones.map(phone => phone.browser.close()));
    process.exit(faults.length ? 1 : 0);
})().catch(error => {
    console.error(error);
    process.exit(1);
});
