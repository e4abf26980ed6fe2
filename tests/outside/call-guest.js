// A guest in Chromium, whose camera and microphone are files. Required as a module it gives `openGuest`.
// As a program, call-guest.js LINK PICTURE.y4m SOUND.wav, it reads commands, one a line, and answers each with one line of
// JSON. Started by CallsTrial.cpp.
const readline = require('node:readline');
const {chromium} = require('playwright-core');

// Runs in the page. The median level of each tone, in dB.
async function hear(tones) {
    const context = new AudioContext();
    const analyser = new AnalyserNode(context, {fftSize: 8192, smoothingTimeConstant: 0});
    context.createMediaStreamSource(document.getElementById('program').srcObject).connect(analyser);
    const bins = new Float32Array(analyser.frequencyBinCount);
    const rounds = [];
    for (let round = 0; round < 11; ++round) {
        await new Promise(resolve => setTimeout(resolve, 150));
        analyser.getFloatFrequencyData(bins);
        rounds.push(tones.map(tone => Math.max(-200, bins[Math.round(tone * analyser.fftSize / context.sampleRate)])));
    }
    await context.close();
    return tones.map((_, index) => rounds.map(round => round[index]).sort((a, b) => a - b)[5]);
}

// Runs in the page.
function see() {
    const video = document.getElementById('program');
    const canvas = new OffscreenCanvas(32, 18).getContext('2d');
    canvas.drawImage(video, 0, 0, 32, 18);
    return {frames: video.getVideoPlaybackQuality().totalVideoFrames, width: video.videoWidth,
        pixels: [...canvas.getImageData(0, 0, 32, 18).data]};
}

// Runs in the page. For some seconds, when a place of the picture `element` turns white and when the tone begins, in ms.
async function watchClaps({element, x, y, tone, seconds}) {
    const video = document.getElementById(element);
    const canvas = new OffscreenCanvas(64, 36).getContext('2d', {willReadFrequently: true});
    const end = performance.now() + seconds * 1000, flashes = [], pieces = [];
    let isWhite = true;
    const look = (_, {captureTime, expectedDisplayTime}) => {
        canvas.drawImage(video, 0, 0, 64, 36);
        const wasWhite = isWhite;
        isWhite = Math.min(...canvas.getImageData(x * 64, y * 36, 1, 1).data) > 170;
        // Of the own camera it counts when the picture was taken, of the program when it is seen.
        if (isWhite && !wasWhite) flashes.push(element === 'self' ? captureTime : expectedDisplayTime);
        video.requestVideoFrameCallback(look);
    };
    video.requestVideoFrameCallback(look);

    const track = video.srcObject.getAudioTracks()[0].clone();
    const reader = new MediaStreamTrackProcessor({track}).readable.getReader();
    let delay = Infinity; // between a piece's own time and ours; whatever is more, the page was busy
    while (performance.now() < end) {
        const {value: piece} = await reader.read();
        const samples = new Float32Array(piece.numberOfFrames), rate = piece.sampleRate, time = piece.timestamp / 1000;
        piece.copyTo(samples, {planeIndex: 0, format: 'f32-planar'});
        delay = Math.min(delay, performance.now() - time - piece.duration / 1000);
        let real = 0, imaginary = 0;
        samples.forEach((sample, index) => {
            real += sample * Math.cos(2 * Math.PI * tone * index / rate);
            imaginary += sample * Math.sin(2 * Math.PI * tone * index / rate);
        });
        pieces.push({time, isLoud: 2 * Math.hypot(real, imaginary) / samples.length > 0.02});
        piece.close();
    }
    track.stop();
    return {flashes, beeps: pieces.filter(({isLoud}, index) => isLoud && index && !pieces[index - 1].isLoud).map(({time}) => time + delay)};
}

// A browser takes a steady tone for noise.
function withoutCleaning() {
    const open = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
    navigator.mediaDevices.getUserMedia = wanted =>
        open({...wanted, audio: {echoCancellation: false, noiseSuppression: false, autoGainControl: false}});
}

function keepingTheSocket() {
    window.WebSocket = class extends WebSocket {
        constructor(address) {
            super(address);
            window.lastSocket = this;
        }
    };
}

async function openGuest(link, picture, sound) {
    const server = await chromium.launchServer({executablePath: '/usr/bin/chromium', args: [
        '--no-proxy-server', '--use-fake-ui-for-media-stream', '--use-fake-device-for-media-stream',
        `--use-file-for-fake-video-capture=${picture}`, `--use-file-for-fake-audio-capture=${sound}`,
        '--disable-features=AudioServiceSandbox']});
    const browser = await chromium.connect(server.wsEndpoint());
    const page = await browser.newPage({viewport: {width: 1100, height: 720}});
    page.setDefaultTimeout(90000);
    page.on('pageerror', error => console.error(error));
    page.on('console', message => message.type() === 'error' && console.error(message.text()));
    await page.addInitScript(withoutCleaning);
    await page.addInitScript(keepingTheSocket);
    await page.goto(link);
    return {
        press: name => page.click(`#${name}`),
        text: name => page.textContent(`#${name}`),
        state: () => page.getAttribute('body', 'data-state'),
        hear: (...tones) => page.evaluate(hear, tones.map(Number)),
        see: () => page.evaluate(see),
        watchClaps: wanted => page.evaluate(watchClaps, wanted),
        dropSocket: () => page.evaluate(() => lastSocket.close()),
        shoot: async (name, width, height) => {
            if (!process.env.VELA_GALLERY) return;
            await page.setViewportSize({width: Number(width), height: Number(height)});
            await page.screenshot({path: `${process.env.VELA_GALLERY}/${name}.png`});
        },
        close: () => server.close(),
        vanish: () => server.kill(),
    };
}

async function obey(link, picture, sound) {
    const guest = await openGuest(link, picture, sound);
    for await (const line of readline.createInterface({input: process.stdin})) {
        const [name, ...values] = line.split(' ');
        console.log(JSON.stringify([await guest[name](...values).catch(error => console.error(error.message))]));
    }
    await guest.close();
}

module.exports = {openGuest};
if (require.main === module) obey(...process.argv.slice(2));
