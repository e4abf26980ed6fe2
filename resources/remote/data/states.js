// In the order of their numbers.
export const LIVE_STATES = ['off', 'preview', 'startup', 'live', 'shutdown'];

const ON_AIR = {off: 'Off', preview: 'Off', startup: 'Going on air', live: 'On air', shutdown: 'Going off'};
const WORDS = {
    'documents': {off: 'Off air', preview: 'Counting down', startup: 'Starting', live: 'On air', shutdown: 'Ending'},
    'layers': ON_AIR,
    'variants': ON_AIR,
    'layer-sets': {off: 'Not active', live: 'Active'},
    'output-destinations': {off: 'Not ready', preview: 'Ready', startup: 'Starting', live: 'Running', shutdown: 'Stopping'},
};

// "off" for what has no state, or is gone.
export function stateOf(resource) {
    if (resource?.type === 'layer-sets') return resource.attributes['is-active'] ? 'live' : 'off';
    return resource?.attributes['live-state'] ?? 'off';
}

export const stateInWords = resource => WORDS[resource.type]?.[stateOf(resource)] ?? '';
// Why an output that would else be ready is not: it has failed, or still needs something.
export const obstacleOf = resource => (resource.type === 'output-destinations' && stateOf(resource) === 'preview'
    && resource.attributes.troubles?.find(({weight}) => weight !== 'warning')?.text) || '';
// Shows and outputs run until they have ended; a layer that goes off can come back at once.
export const isRunning = resource => ['startup', 'live'].includes(stateOf(resource))
    || (stateOf(resource) === 'shutdown' && ['documents', 'output-destinations'].includes(resource.type));
export const nameOf = resource => resource.attributes.name || resource.attributes.title || 'Untitled';
