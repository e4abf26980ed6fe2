// What the pages have in common.
import {obstacleOf, stateInWords, stateOf} from '../data/states.js';
import {fit, h} from './dom.js';

export const linkTo = (...identifiers) =>
    identifiers.length ? `#/documents/${identifiers.map(encodeURIComponent).join('/')}` : '#/';

export const icon = name => h('img.icon', {src: `images/${name}.svg`, alt: '', draggable: 'false'});
export const empty = text => h('p.empty', {}, text);

// Beside an obstacle, of which `trouble` tells, nothing is called ready.
export const status = resource =>
    !obstacleOf(resource) && h('span.status', {'data-state': stateOf(resource)}, stateInWords(resource));

// What is wrong with it, in one line that moves nothing: a tap tells all.
export function trouble(resource) {
    const all = resource.attributes.troubles ?? [];
    if (!all.length) return null;
    const onclick = () => tell(all.flatMap(({text, advice}) => [h('p', {}, text), advice && h('p.advice', {}, advice)]));
    return h('button.trouble', {'data-weight': all[0].weight, onclick}, all[0].text);
}

export const names = (name, detail) =>
    h('span.names', {}, h('span.name', {title: name}, name), detail && h('span.detail', {}, detail));

// Without a way back it shows the application's icon.
export function bar({back, backTitle, title, detail}, ...controls) {
    const lead = back ? h('a.back', {href: back, 'aria-label': backTitle, title: backTitle}, icon('Back'))
        : h('img.logo', {src: 'images/velaCast.svg', alt: ''});
    return h('header.bar', {}, lead, h('h1', {}, names(title, detail)), controls);
}

export const pane = (title, ...content) => h('section.pane', {'aria-label': title}, h('h2', {}, title), content);
export const list = (cards, whenEmpty) => (cards.length ? h('ul.cards', {}, cards) : empty(whenEmpty));

export const linkCard = (href, ...content) =>
    h('li.card', {key: href}, h('a.row', {href}, content, icon('Forward')));

function tell(content) {
    const dialog = document.body.appendChild(document.createElement('dialog'));
    fit(dialog, [content, h('form.choices', {method: 'dialog'}, h('button', {autofocus: true}, 'OK'))]);
    dialog.onclose = () => dialog.remove();
    dialog.showModal();
}

// Calls `confirmed` if the user chooses that. The keyboard begins on "Cancel".
export function ask(question, consequence, verb, confirmed) {
    const dialog = document.body.appendChild(document.createElement('dialog'));
    dialog.setAttribute('aria-label', question);
    fit(dialog, [
        h('h2', {}, question),
        h('p', {}, consequence),
        h('form.choices', {method: 'dialog'},
            h('button', {autofocus: true}, 'Cancel'), h('button.danger', {onclick: confirmed}, verb)),
    ]);
    dialog.onclose = () => dialog.remove();
    dialog.showModal();
}
