// Pages are described anew after each change, and the document is made to fit. Elements stay, and with them the focus,
// a press that has begun and text that is being typed. Texts only ever become text nodes.

// `what` is a tag with its classes: "button.live". Properties: `key` tells siblings apart, "on…" are handlers, `value`
// is a control's, `css` holds custom properties; the rest are attributes. Children that are false or null are left out.
export function h(what, properties = {}, ...children) {
    const [tag, ...classes] = what.split('.');
    return {tag, properties: {class: classes.join(' ') || null, ...properties}, children};
}

const applied = new WeakMap(); // of each node: its key, and the properties that it was given last

export function fit(parent, descriptions) {
    const wanted = descriptions.flat(Infinity).map((each, place) => [each, place]).filter(([each]) => each);
    const left = new Map([...parent.childNodes].map(node => [applied.get(node)?.key, node]));
    const nodes = wanted.map(([description, place]) => {
        const key = `${description.tag} ${description.properties?.class} ${description.properties?.key ?? place}`;
        const node = left.get(key) ?? (description.tag ? document.createElement(description.tag) : new Text());
        left.delete(key);
        if (description.tag) update(node, description);
        else if (node.data !== description) node.data = description;
        applied.set(node, {key, properties: description.properties});
        return node;
    });
    for (const node of left.values()) node.remove();
    nodes.forEach((node, place) => {
        if (parent.childNodes[place] !== node) parent.insertBefore(node, parent.childNodes[place] ?? null);
    });
}

function update(element, {properties, children}) {
    const before = applied.get(element)?.properties ?? {};
    fit(element, children); // a list needs its options before its value
    for (const name of Object.keys({...before, ...properties})) {
        const value = properties[name];
        if (name.startsWith('on')) element[name] = value;
        else if (name === 'css') for (const each in value) element.style.setProperty(`--${each}`, value[each]);
        else if (name === 'value') setValue(element, String(value), String(before.value));
        else if (name === 'key' || value === before[name]) continue;
        else if (value === false || value === null || value === undefined) element.removeAttribute(name);
        else element.setAttribute(name, value === true ? '' : value);
    }
}

function setValue(control, value, before) {
    const isBeingTyped = control instanceof HTMLInputElement && control === document.activeElement && value === before;
    if (!isBeingTyped && control.value !== value) control.value = value;
}
