// What the guest sees: the show's skin, their own picture, and once they have joined the program.
import {Call} from './call.js';

const $ = name => document.getElementById(name);
const id = decodeURIComponent(location.hash.slice(1));
const UNKNOWN = 'This link leads to no call. Please ask for a new one.';
let stream, call;

function show(state, text) {
    document.body.dataset.state = state;
    $('status').textContent = text;
    if (state !== 'connected') $('program').srcObject = null;
}

function wear(skin) {
    document.title = $('title').textContent = skin.title || 'velaDial';
    $('welcome').textContent = skin.welcomeText ?? '';
    for (const [name, color] of [['--background', skin.backgroundColor], ['--text', skin.textColor]])
        document.documentElement.style.setProperty(name, /^#[0-9a-f]{6}$/i.test(color) ? color : '');
    $('logo').hidden = !skin.logo;
    if (skin.logo) $('logo').src = `data:image/png;base64,${skin.logo}`;
}

function leave(state, text) {
    call?.leave();
    call = undefined;
    show(state, text);
}

function join() {
    call = new Call(id, stream, {
        skin: wear,
        waiting: text => show('waiting', text),
        refused: reason => reason === 'taken' ? leave('ready', 'Somebody else is in this call already.') : leave('unknown', UNKNOWN),
        connected: program => {
            show('connected', 'You are connected.');
            $('program').srcObject = program;
        },
    });
}

function switchTracks(button, tracks) {
    button.disabled = tracks.length === 0;
    button.onclick = () => {
        const isOff = tracks[0].enabled;
        for (const track of tracks) track.enabled = !isOff;
        button.setAttribute('aria-pressed', isOff);
    };
}

async function openDevices() {
    const audio = {echoCancellation: true, noiseSuppression: true};
    const video = {width: {ideal: 1280}, height: {ideal: 720}, frameRate: {ideal: 30}};
    return navigator.mediaDevices.getUserMedia({audio, video}).catch(() => navigator.mediaDevices.getUserMedia({audio}));
}

async function begin() {
    const answer = await fetch(`api/channels/${encodeURIComponent(id)}`).catch(() => undefined);
    if (!answer?.ok) return show('unknown', answer?.status === 404 ? UNKNOWN : 'The call service can’t be reached.');
    wear((await answer.json()).skin);
    if (!navigator.mediaDevices) return show('unknown', 'Browsers give camera and microphone only to https pages.');
    show('checking', 'Please allow this page to use your camera and microphone.');
    stream = await openDevices().catch(() => undefined);
    if (!stream) return show('unknown', 'This call needs a microphone. Please allow it, and load the page again.');
    $('self').srcObject = stream;
    switchTracks($('microphone'), stream.getAudioTracks());
    switchTracks($('camera'), stream.getVideoTracks());
    show('ready', 'Nobody sees or hears you until you join.');
}

$('join').onclick = join;
$('leave').onclick = () => leave('ready', 'You have left the call.');
addEventListener('pagehide', () => call && leave('ready', ''));
addEventListener('hashchange', () => location.reload());
begin();
