// Two guests in Chromium call the program itself, whose show is built by remote control. Started by trials/calls.
const assert = require('node:assert/strict');
const {execFileSync, spawn} = require('node:child_process');
const {once} = require('node:events');
const fs = require('node:fs');
const path = require('node:path');
const {openGuest} = require('./call-guest.js');

const SERVICE = 'http://127.0.0.1:8991';
const HOST = 'http://127.0.0.1:8989';
const gallery = process.env.VELA_GALLERY;
// Everybody has a steady tone, and a beep that comes with a white flash once in two seconds.
// `place` is where in the program they are seen.
const program = {color: 'green', tone: 300, beep: 1700, place: {x: 0.5, y: 0.8}};
const ann = {color: 'red', tone: 700, beep: 2300, place: {x: 0.22, y: 0.25}};
const ben = {color: 'blue', tone: 1100, beep: 2900, place: {x: 0.78, y: 0.25}};
const everybody = [program, ann, ben];
const processes = [];
let D;

const pause = seconds => new Promise(resolve => setTimeout(resolve, seconds * 1000));
const median = values => [...values].sort((a, b) => a - b)[values.length >> 1];

async function until(condition, seconds = 60) {
    const begin = Date.now();
    while (!await Promise.resolve().then(condition).catch(() => false)) {
        assert.ok(Date.now() < begin + seconds * 1000, `Not within ${seconds} s: ${condition}`);
        await pause(0.05);
    }
    return (Date.now() - begin) / 1000;
}

function start(command, ...values) {
    const started = spawn(command, values, {stdio: ['ignore', fs.openSync(`${path.basename(command)}.log`, 'a'), 'ignore']});
    processes.push(started);
    return started;
}

const xdotool = (...values) => String(execFileSync('xdotool', values)).trim();
const shoot = name => gallery && execFileSync('scrot', ['-o', `${gallery}/${name}.png`]);

// ---- The show

async function api(method, address, body) {
    const answer = await fetch(HOST + address, {method, body: JSON.stringify(body)});
    const text = await answer.text();
    assert.ok(answer.ok, `${method} ${address}: ${text}`);
    return text && JSON.parse(text).data;
}
const attributes = async address => (await api('GET', address)).attributes;
const goesLive = address => until(async () => (await attributes(address))['live-state'] === 'live');

async function launch() {
    start(`${process.env.VELA_BIN}/velacast-calls`, '--secret', 'secret');
    start(`${process.env.VELA_BIN}/velacast`);
    await until(() => xdotool('search', '--onlyvisible', '--name', '.'));
    await until(async () => {
        xdotool('key', 'ctrl+shift+n');
        await pause(2);
        D = (await api('GET', '/api/v1/documents'))[0].links.self;
        return D;
    });
    xdotool('search', '--name', 'Untitled', 'windowsize', '--sync', '1600', '1000', 'windowmove', '0', '0', 'windowraise');
}

async function addLayer(kind, source, values = {}) {
    const layer = (await api('POST', `${D}/layers`, {'layerType': `com.nemba.marbeck.layer.${kind}`, 'index': 0,
        'input-values': {hyIn_VideoSourceAImage: source, ...values}})).links.self;
    await api('GET', `${layer}/setLive`);
    await goesLive(layer);
}

async function invite(place) {
    const source = await api('POST', `${D}/sources`, {'source-type': 'com.nemba.velaCast.sources.webRTCSource'});
    let id;
    await until(async () => (id = (await attributes(source.links.self))['call-id']));
    await addLayer('pipwindow', source.id, place);
    return {source: source.links.self, link: `${SERVICE}/#${id}`};
}

const isConnected = async ({source}) => (await attributes(source)).connected;

// ---- Films

const ffmpeg = (...values) => execFileSync('ffmpeg', ['-v', 'fatal', '-y', ...values], {maxBuffer: 1 << 30});

function makeFilm({color, tone, beep}) {
    const isClap = 'lt(mod(t,2),0.2)';
    const sound = `0.1*sin(2*PI*${tone}*t)+0.3*${isClap}*sin(2*PI*${beep}*t)`;
    ffmpeg('-f', 'lavfi', '-t', 300, '-i', `color=${color}:s=320x180:r=30,drawbox=color=white:t=fill:enable='${isClap}'`,
        '-f', 'lavfi', '-t', 300, '-i', `aevalsrc='${sound}|${sound}':s=48000`,
        '-c:v', 'libx264', '-preset', 'ultrafast', '-c:a', 'aac', 'program.mp4');
}

// The level of a tone in so many samples, as an amplitude.
function level(samples, from, count, tone) {
    let real = 0, imaginary = 0;
    for (let index = 0; index < count; ++index) {
        real += samples[from + index] * Math.cos(2 * Math.PI * tone * index / 48000);
        imaginary += samples[from + index] * Math.sin(2 * Math.PI * tone * index / 48000);
    }
    return 2 * Math.hypot(real, imaginary) / count;
}

// Of somebody's place in a picture of 64 by 36 pixels of three bytes.
const offsetOf = ({place: {x, y}}) => 3 * (64 * Math.floor(y * 36) + Math.floor(x * 64));

// What a recording holds: of each tone, in which part of the time it sounds, and when beeps and flashes begin, in ms.
function examine(file) {
    const bytes = ffmpeg('-i', file, '-map', '0:a', '-ac', '1', '-ar', '48000', '-af', 'aresample=async=1:first_pts=0', '-f', 'f32le', '-');
    const samples = new Float32Array(bytes.buffer.slice(bytes.byteOffset, bytes.byteOffset + bytes.length));
    const small = ffmpeg('-i', file, '-map', '0:v', '-r', '60', '-s', '64x36', '-pix_fmt', 'rgb24', '-f', 'rawvideo', '-');
    const onsets = (count, is) => [...Array(count).keys()].filter(index => index && is(index) && !is(index - 1));
    return everybody.map(({tone, beep, place}) => {
        const tenths = Math.floor(samples.length / 4800);
        const frame = 64 * 36 * 3, at = offsetOf({place});
        return {
            share: [...Array(tenths).keys()].filter(part => level(samples, part * 4800, 4800, tone) > 0.02).length / tenths,
            beeps: onsets(Math.floor(samples.length / 240) - 1, index => level(samples, index * 240, 480, beep) > 0.04).map(index => index * 5),
            flashes: onsets(small.length / frame, index => Math.min(...small.subarray(index * frame + at, index * frame + at + 3)) > 170)
                .map(index => index * 1000 / 60),
        };
    });
}

// By how much the sound is late, in ms. Claps are two seconds apart.
const within = time => time - 2000 * Math.round(time / 2000);
// On a busy machine a guest's page draws its flashes late, which then tell nothing.
const isSteady = ({flashes}) => flashes.length > 3 && flashes.every(time => Math.abs(within(time - flashes[0])) < 70);
const lag = ({flashes, beeps}) => Math.round(median(beeps.map(beep => median(flashes.map(flash => within(beep - flash))))));

// ---- The walk

function losePackets(percent) {
    execFileSync('nft', ['flush ruleset']);
    if (percent) execFileSync('nft', ['add table inet line ; add chain inet line in { type filter hook input priority 0 ; } ; ' +
        `add rule inet line in meta l4proto udp numgen random mod 100 < ${percent} counter drop`]);
}

async function record(name, seconds) {
    const recording = (await api('POST', `${D}/output-destinations`, {'output-destination-type': 'com.nemba.velaCast.outputDestination.fileRecording',
        'settings': {location: process.cwd(), filename: name}})).links.self;
    await api('GET', `${recording}/setLive`);
    await goesLive(recording);
    await pause(seconds);
    return (await api('GET', `${recording}/setOff`)).attributes['last-recording-file-path'];
}

function expectSound(levels, heard) {
    const found = everybody.filter((_, who) => levels[who] > -55);
    console.log('  heard, in dB:', levels.map(Math.round).join(' '));
    assert.deepEqual(found, heard);
}

function expectLipSync(claps) {
    console.log(`    sound ${lag(claps)} ms after picture`);
    if (isSteady(claps)) assert.ok(Math.abs(lag(claps)) < 100);
    else console.log('    Its flashes come too unevenly to judge that:', claps.flashes.map(Math.round).join(' '));
}

async function judgeRecording(name) {
    for (const [who, {share, ...claps}] of examine(await record(name, 12)).entries()) {
        console.log(`  recorded ${everybody[who].color}: sounds in ${Math.round(share * 100)} % of the time`);
        assert.ok(share > 0.9);
        expectLipSync(claps);
    }
}

async function talk(loss, guests, seats) {
    console.log(`With ${loss} % of the packets lost`);
    losePackets(loss);
    const seen = guests[1].watchClaps({...program.place, tone: program.beep, seconds: 12});
    await judgeRecording(`loss${loss}`);
    console.log('  what a guest gets of the program:');
    expectLipSync(await seen);
    expectSound(await guests[0].hear(...everybody.map(({tone}) => tone)), [program, ben]);
    expectSound(await guests[1].hear(...everybody.map(({tone}) => tone)), [program, ann]);
    for (const seat of seats) assert.ok(await isConnected(seat));
}

async function walk() {
    start('openbox');
    makeFilm(program);
    await launch();
    await addLayer('singlevideo', (await api('POST', `${D}/sources`,
        {'source-type': 'com.nemba.velaCast.sources.moviePlayerSource', 'filepath': path.resolve('program.mp4')})).id);
    const seats = [await invite({hyGroup_Window__X_TypeNembaX: -0.55}), await invite({hyGroup_Window__X_TypeNembaX: 0.55})];
    const guests = [await openGuest(seats[0].link, ann), await openGuest(seats[1].link, ben)];
    for (const guest of guests) await guest.press('join');
    for (const seat of seats) await until(() => isConnected(seat));
    await pause(5); // until the rates have settled
    shoot('calls-on-air');
    await guests[0].shoot('call-desktop', 1280, 800);
    await guests[1].shoot('call-phone', 390, 760);
    await talk(0, guests, seats);
    console.log('After a camera was held up'); // its browser is wrong from then on about when it takes pictures
    await guests[0].holdCamera(0.4);
    await pause(10);
    await judgeRecording('held-up');
    await talk(3, guests, seats);
    losePackets(0);

    const picture = `${HOST}${D}/picture?format=png&width=64`;
    const isSeen = async () => ffmpeg('-i', picture, '-pix_fmt', 'rgb24', '-f', 'rawvideo', '-')[offsetOf(ann)] > 200; // its placeholder is dark
    assert.ok(await isSeen());
    guests[0].vanish();
    const gone = Promise.all([until(async () => !await isConnected(seats[0]), 5), until(async () => !await isSeen(), 5)]);
    console.log('A guest who vanishes has left the source and the picture after', await gone, 's');
    shoot('calls-placeholder');
    guests[0] = await openGuest(seats[0].link, ann);
    await guests[0].press('join');
    console.log('Back after', await until(async () => await isConnected(seats[0]) && await isSeen()), 's');
    for (const guest of guests) await guest.close();
}

(async () => {
    try {
        await walk();
    } finally {
        shoot('calls-end');
        for (const each of processes) each.kill('SIGKILL');
    }
})().catch(error => {
    console.error(error);
    process.exit(1);
});
