// The web remote. The address says which page is shown: #/, #/documents/SHOW or #/documents/SHOW/SURFACE.
import {Connection} from './data/Connection.js';
import {showPath} from './data/Mirror.js';
import {Surface} from './data/Surface.js';
import {servePanels} from './data/panels.js';
import {fit, h} from './views/dom.js';
import {icon, linkTo} from './views/parts.js';
import {showPage} from './views/showPage.js';
import {missingPage, passwordPage, showsPage, waitingPage} from './views/startPages.js';
import {surfacePage} from './views/surfacePage.js';

const connection = new Connection(changed);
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

function page({showId, surfaceId, show, surface}) {
    if (!connection.isOpen && !connection.mirror.shows.length) return waitingPage();
    if (!showId) return showsPage(connection);
    if (!show) return missingPage('This show is not open.', linkTo(), 'All Shows');
    if (!surfaceId) return showPage(connection, show);
    if (!surface) return missingPage('This show has no such surface.', linkTo(show.id), 'Back to the Show');
    return surfacePage(connection, surface, draw);
}

// At once, so that every handler knows the latest state. velaCast's own hidden page is never drawn.
function draw() {
    if (window.remoteSurfaceInteractor) return;
    const {state, reason, notice} = connection, here = place();
    document.title = [here.surface?.title, here.show?.attributes.name, 'velaCast'].filter(Boolean).join(' – ');
    fit(document.getElementById('app'), state === 'locked' ? [passwordPage(connection)] : [
        state === 'lost' && h('p.warning', {role: 'alert'}, icon('Warning'), `${reason || 'No connection to velaCast.'} Trying again…`),
        h('fieldset.page', {disabled: !connection.isOpen}, page(here)),
        notice && h('p.warning.notice', {role: 'alert', onclick: () => connection.tell('')}, icon('Warning'), notice),
    ]);
}

function changed() {
    tellPanels();
    draw();
}

addEventListener('hashchange', changed);
draw();
connection.connect();
