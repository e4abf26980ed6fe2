// The pages that come before a show.
import {nameOf} from '../data/states.js';
import {h} from './dom.js';
import {bar, linkCard, linkTo, list, names, pane, status} from './parts.js';

const head = () => bar({title: 'velaCast', detail: 'Remote Control'});

export function showsPage({mirror}) {
    const cards = mirror.shows.map(show => linkCard(linkTo(show.id), names(nameOf(show), status(show))));
    return [head(), h('main.narrow', {}, pane('Shows', list(cards, 'No show is open. Open one in velaCast and it appears here.')))];
}

export const waitingPage = () => [head()];

export function missingPage(text, back, backTitle) {
    return [head(), h('main.message', {}, h('p', {}, text), h('a.button', {href: back}, backTitle))];
}

export function passwordPage(connection) {
    const onsubmit = event => {
        event.preventDefault();
        const field = event.target.elements.password;
        field.select();
        connection.unlock(field.value);
    };
    const field = {
        'type': 'password', 'name': 'password', 'aria-label': 'Password', 'placeholder': 'Password', 'required': true,
        'autofocus': true, 'autocomplete': 'current-password', 'aria-invalid': String(connection.reason !== ''),
    };
    return h('main.message', {key: 'password'},
        h('img.logo', {src: 'images/velaCast.svg', alt: ''}),
        h('h1', {}, 'velaCast'),
        h('p', {}, 'Enter the password for remote control.'),
        h('form', {onsubmit},
            h('input', field),
            connection.reason && h('p.error', {role: 'alert'}, connection.reason),
            h('button.default', {}, 'Connect')));
}
