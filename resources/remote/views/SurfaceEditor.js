import {LARGEST_GRID} from '../data/Surface.js';
import {jobsOf} from '../data/jobs.js';
import {h} from './dom.js';
import {ask, empty, icon, linkTo, pane} from './parts.js';

const ARROWS = {ArrowLeft: [-1, 0], ArrowRight: [1, 0], ArrowUp: [0, -1], ArrowDown: [0, 1]};
const NO_JOB = '-';

const field = (label, control) => h('label.field', {}, h('span', {}, `${label}:`), control);
const textField = (label, value, set) =>
    field(label, h('input', {value, maxlength: 200, enterkeyhint: 'done', oninput: event => set(event.target.value)}));

function stepper(label, value, allows, set) {
    const step = (by, name, image) => h('button',
        {'aria-label': `${label}: ${name}`, 'disabled': !allows(value + by), 'onclick': () => set(value + by)}, icon(image));
    const onchange = ({target}) => (allows(Number(target.value)) ? set(Number(target.value)) : target.value = value);
    return h('div.field', {}, h('span', {}, `${label}:`),
        h('div.stepper', {}, step(-1, 'less', 'Minus'),
            h('input', {'aria-label': label, 'inputmode': 'numeric', value, onchange}), step(1, 'more', 'Plus')));
}

function shifted({x, y, width, height}, [right, down], resizes) {
    return resizes ? {x, y, width: width + right, height: height + down} : {x: x + right, y: y + down, width, height};
}

// The editing of one surface: which button is chosen, dragging it, and the form beside the grid.
export class SurfaceEditor {
    redraw = () => {};
    #chosen = null; // a cell of the button
    #drag = null; // of the chosen one

    constructor(link) {
        this.link = link;
    }

    add(surface, x, y) {
        if (surface.addButton(x, y)) this.#choose({x, y});
    }

    // Where it is shown, which is not stored until it is dropped.
    placeOf(surface, button) {
        const {x, y, width, height} = (button === this.#button(surface) && this.#drag?.place) || button;
        return {x, y, width, height};
    }

    // Dragging and the arrows move a button; dragging its corner and the arrows with Shift resize it.
    behaviourOf(surface, button) {
        return {
            'aria-current': String(button === this.#button(surface)),
            'onclick': () => this.#choose(button),
            'onpointerdown': event => this.#beginDrag(surface, button, event),
            'onpointermove': event => this.#moveDrag(surface, button, event),
            'onpointerup': () => this.#endDrag(surface, button, this.#drag?.place),
            'onpointercancel': () => this.#endDrag(surface, button, null),
            'onkeydown': event => {
                if (event.key === 'Delete') surface.removeButton(button);
                if (!ARROWS[event.key]) return;
                event.preventDefault();
                this.#place(surface, button, shifted(button, ARROWS[event.key], event.shiftKey));
            },
        };
    }

    inspector(connection, surface) {
        const button = this.#button(surface);
        const hint = 'Choose a free cell to add a button. Drag a button to move it, or its corner to resize it.';
        return h('aside.inspector', {},
            pane('Button', button ? this.#buttonForm(connection, surface, button) : empty(hint)),
            pane('Surface', this.#surfaceForm(surface)));
    }

    #button(surface) {
        return this.#chosen && surface.buttonAt(this.#chosen.x, this.#chosen.y);
    }

    #choose({x, y}) {
        this.#chosen = {x, y};
        this.redraw();
    }

    #place(surface, button, place) {
        if (surface.changeButton(button, place)) this.#choose({...button, ...place});
    }

    #beginDrag(surface, button, event) {
        if (event.button !== 0) return;
        document.activeElement.blur(); // a number that was typed is for the button chosen so far
        const grid = event.currentTarget.parentNode.getBoundingClientRect();
        event.currentTarget.setPointerCapture(event.pointerId);
        this.#drag = {
            left: event.clientX, top: event.clientY, resizes: event.target.matches('.handle'), place: null,
            cellWidth: grid.width / surface.gridWidth, cellHeight: grid.height / surface.gridHeight,
        };
        this.#choose(button);
    }

    #moveDrag(surface, button, {clientX, clientY}) {
        const drag = this.#drag;
        if (!drag) return;
        const way = [Math.round((clientX - drag.left) / drag.cellWidth), Math.round((clientY - drag.top) / drag.cellHeight)];
        const place = shifted(button, way, drag.resizes);
        if (!surface.hasRoomFor(place, button)) return;
        drag.place = way.some(Boolean) ? place : null;
        this.redraw();
    }

    #endDrag(surface, button, place) {
        this.#drag = null;
        place ? this.#place(surface, button, place) : this.redraw();
    }

    #buttonForm(connection, surface, button) {
        const number = (label, name, first = 0) => stepper(label, button[name] + first,
            value => surface.hasRoomFor({...button, [name]: value - first}, button),
            value => this.#place(surface, button, {[name]: value - first}));
        return h('div.form', {},
            this.#jobFields(jobsOf(connection.mirror, surface.show), surface, button),
            textField('Text', surface.textOf(button), text => surface.changeButton(button, {text, name: undefined})),
            number('Column', 'x', 1), number('Row', 'y', 1), number('Width', 'width'), number('Height', 'height'),
            h('button.remove', {onclick: () => surface.removeButton(button)}, 'Remove Button'));
    }

    #jobFields(groups, surface, button) {
        const jobFor = target => groups.flatMap(group => group.jobs).find(job => job.target === target);
        const job = button.action ? jobFor(button.target) : null;
        const option = (value, title) => h('option', {key: value, value}, title);
        // The text follows the target until the user has written one.
        const chooseTarget = ({target: {value}}) => {
            const chosen = jobFor(value), isOwnText = button.text && ![button.name, job?.name].includes(button.text);
            const text = isOwnText ? button.text : chosen?.name ?? '';
            const name = chosen?.target && chosen.name; // not of the show, which is called so only here
            surface.changeButton(button, {target: chosen?.target ?? '', action: chosen?.actions[0][0] ?? '', text, name});
        };
        const actions = job?.actions ?? [];
        const isListed = !button.action || actions.some(([action]) => action === button.action);
        return [
            field('Controls', h('select', {value: button.action ? button.target : NO_JOB, onchange: chooseTarget},
                option(NO_JOB, 'Nothing'), button.action && !job && option(button.target, 'Something that is missing'),
                groups.map(({title, jobs}) => h('optgroup', {key: title, label: title},
                    jobs.map(each => option(each.target, each.title ?? each.name)))))),
            field('Action', h('select',
                {value: button.action, disabled: !job, onchange: ({target}) => surface.changeButton(button, {action: target.value})},
                actions.map(([action, title]) => option(action, title)), !isListed && option(button.action, button.action))),
        ];
    }

    #surfaceForm(surface) {
        const side = (label, name, start, length) => {
            const least = Math.max(1, ...surface.buttons.map(button => button[start] + button[length]));
            const allows = value => Number.isInteger(value) && value >= least && value <= LARGEST_GRID;
            return stepper(label, surface[name], allows, value => surface.change({[name]: value}));
        };
        const onclick = () => ask(`Delete “${surface.title}”?`, 'This can’t be undone.', 'Delete', () => {
            surface.delete();
            location.hash = linkTo(surface.show.id);
        });
        return h('div.form', {},
            textField('Title', surface.writtenTitle, title => surface.change({title})),
            side('Columns', 'gridWidth', 'x', 'width'), side('Rows', 'gridHeight', 'y', 'height'),
            h('button.remove', {onclick}, 'Delete Surface'));
    }
}
