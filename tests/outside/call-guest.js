// One guest in Chromium, whose camera and microphone are files: call-guest.js LINK PICTURE.y4m SOUND.wav.
// Each line that it reads is a command, which it answers with one line of JSON. Started by CallsTrial.cpp.
const readline = require('node:readline');
const {chromium} = require('playwright-core');

const [link, picture, sound] = process.argv.slice(2);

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

(async () => {
    const browser = await chromium.launch({executablePath: '/usr/bin/chromium', args: [
        '--no-proxy-server', '--use-fake-ui-for-media-stream', '--use-fake-device-for-media-stream',
        `--use-file-for-fake-video-capture=${picture}`, `--use-file-for-fake-audio-capture=${sound}`,
        '--disable-features=AudioServiceSandbox']});
    const page = await browser.newPage({viewport: {width: 1100, height: 720}});
    page.setDefaultTimeout(90000);
    page.on('pageerror', error => console.error(error));
    page.on('console', message => message.type() === 'error' && console.error(message.text()));
    await page.addInitScript(withoutCleaning);
    await page.addInitScript(keepingTheSocket);
    await page.goto(link);
    const commands = {
        press: name => page.click(`#${name}`),
        text: name => page.textContent(`#${name}`),
        state: () => page.getAttribute('body', 'data-state'),
        hear: (...tones) => page.evaluate(hear, tones.map(Number)),
        see: () => page.evaluate(see),
        dropSocket: () => page.evaluate(() => lastSocket.close()),
        shoot: async (name, width, height) => {
            if (!process.env.VELA_GALLERY) return;
            await page.setViewportSize({width: Number(width), height: Number(height)});
            await page.screenshot({path: `${process.env.VELA_GALLERY}/${name}.png`});
        },
    };
    for await (const line of readline.createInterface({input: process.stdin})) {
        const [name, ...values] = line.split(' ');
        console.log(JSON.stringify([await commands[name](...values).catch(error => console.error(error.message))]));
    }
    await browser.close();
})();
