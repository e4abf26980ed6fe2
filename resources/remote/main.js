// The web remote. The address says which page is shown: #/, #/documents/SHOW or #/documents/SHOW/SURFACE.
import {Connection} from './data/Connection.js';
import {DOUBLE_CLICK, REACTION_TIME, showPath} from './data/Mirror.js';
import {read} from './data/api.js';
import {Surface} from './data/Surface.js';
import {servePanels} from './data/panels.js';
import {fit, h} from './views/dom.js';
import {icon, linkTo} from './views/parts.js';
import {showPage} from './views/showPage.js';
import {missingPage, passwordPage, showsPage, waitingPage} from './views/startPages.js';
import {surfacePage} from './views/surfacePage.js';

const connection = new Connection(changed, heard);
const tellPanels = servePanels(connection, () => place().surface);

function decoded(part) {
    try {
        return part && decodeURIComponent(part);
    } catch {
        return part;
    }
}

function place() {
    const [, showId, surfaceId] = (location.hash.match(/^#\/documents\/([^/]+)(?:\/([^/]+))?/) ?? []).map(decoded);
    const show = showId && connection.mirror.resources.get(showPath(showId));
    return {showId, surfaceId, show, surface: show && surfaceId ? Surface.find(connection, show, surfaceId) : null};
}

// A show that was saved as another has a new number. The server still knows it by the old one, which the address has.
const numberNow = async number => (await read(showPath(number)).catch(() => null))?.data.id;
let lookedFor = null, missing = null;
let way = {}; // the number by which the user has come, and that of the show to which it leads

function goTo(showId, number) {
    way = {number, showId};
    location.replace(linkTo(...[showId, place().surfaceId].filter(Boolean)));
}

async function find(showId) {
    if (lookedFor === showId) return;
    lookedFor = showId;
    const now = await numberNow(showId);
    lookedFor = null;
    const here = place();
    if (here.showId !== showId || here.show) return;
    if (now === showId) return; // it has just come, and is being read
    if (now) return goTo(now, way.showId === showId ? way.number : showId);
    missing = showId;
    draw();
}

// "Use Here" gives the number to another open show. Both tell of a change then.
let shows = []; // as they were told of last
async function followNumber() {
    const before = shows, {number, showId} = way;
    shows = connection.mirror.shows;
    if (!number || place().showId !== showId || shows.every(show => before.includes(show))) return;
    const now = await numberNow(number);
    if (now && now !== showId && way.showId === showId && place().showId === showId) goTo(now, number);
}

function page({showId, surfaceId, show, surface}) {
    if (show || !connection.isOpen) missing = null; // a lost connection finds nothing
    if (!connection.isOpen && !connection.mirror.shows.length) return waitingPage();
    if (!showId) return showsPage(connection);
    if (!show && missing !== showId) {
        if (connection.isOpen) find(showId);
        return waitingPage();
    }
    if (!show) return missingPage('This show is not open.', linkTo(), 'All Shows');
    if (!surfaceId) return showPage(connection, show);
    if (!surface) return missingPage('This show has no such surface.', linkTo(show.id), 'Back to the Show');
    return surfacePage(connection, surface, draw);
}

// velaCast's own hidden page is never drawn.
let nextFrame = 0;
function draw() {
    cancelAnimationFrame(nextFrame);
    nextFrame = 0;
    if (window.remoteSurfaceInteractor) return;
    const {state, reason, notice} = connection, here = place(), before = placesOnScreen();
    document.title = [here.surface?.title, here.show?.attributes.name, 'velaCast'].filter(Boolean).join(' – ');
    fit(document.getElementById('app'), state === 'locked' ? [passwordPage(connection)] : [
        h('fieldset.page', {disabled: !connection.isOpen}, page(here)),
        state === 'lost' && h('p.warning.lost', {role: 'alert'}, icon('Warning'), `${reason || 'No connection to velaCast.'} Trying again…`),
        notice && h('p.warning.notice', {role: 'alert', onclick: () => connection.tell('')}, icon('Warning'), notice),
    ]);
    noteMoves(before);
}

// A finger is slow: right after a row has come or moved, or the buttons work again, a tap may be meant for a neighbour.
const MOVING = '.row, .add, .key';
const movedAt = new WeakMap();
let openedAt = -Infinity, wasOpen = false, pageBefore;

// Where the user sees them: at the end of a page that is scrolled, the rows above one that goes move down.
function placesOnScreen() {
    const place = ({x, y}) => `${x} ${y}`;
    return new Map([...document.querySelectorAll(MOVING)].map(each => [each, place(each.getBoundingClientRect())]));
}

function noteMoves(before) {
    const now = performance.now(), isSamePage = location.hash === pageBefore; // who turns to another looks at it
    if (connection.isOpen && !wasOpen) openedAt = now;
    wasOpen = connection.isOpen;
    pageBefore = location.hash;
    if (isSamePage) for (const [each, place] of placesOnScreen()) if (before.get(each) !== place) movedAt.set(each, now);
}

addEventListener('resize', () => noteMoves(new Map())); // all have moved, as when a phone is turned

// The second half of a double tap is for the button that had the first, as it was then, and not for what that one has
// brought there or taken away, such as a question. A finger hits nearly the same place twice.
const FINGERTIP = 30;
let lastTap = {at: -Infinity};

function isMeant({target, clientX: x, clientY: y}) {
    const at = performance.now(), button = target.closest('button, a, .notice'), title = button?.ariaLabel;
    const isSecondHalf = lastTap.button && at - lastTap.at < DOUBLE_CLICK && Math.hypot(x - lastTap.x, y - lastTap.y) < FINGERTIP;
    lastTap = {button, title, ...isSecondHalf && lastTap, at, x, y};
    const since = Math.max(openedAt, movedAt.get(target.closest(MOVING)) ?? -Infinity);
    return lastTap.button === button && lastTap.title === title && (at - since >= REACTION_TIME || Boolean(target.closest('dialog')));
}

addEventListener('click', event => {
    if (event.detail === 0 || isMeant(event)) return; // the keyboard's have no detail
    event.stopImmediatePropagation();
    event.preventDefault();
}, true);

// At once, so that every handler knows what the user has done last.
function changed() {
    tellPanels();
    draw();
    followNumber();
}

// News come by the dozen, as when a set switches many layers. Drawn one by one, a phone would be seconds behind a large show.
function heard() {
    tellPanels();
    nextFrame ||= requestAnimationFrame(draw);
    followNumber();
}

addEventListener('hashchange', changed);
draw();
connection.connect();
