// What a button of a surface can be given to do: targets in groups, each with its actions.
import {nameOf} from './states.js';

const LAYER = [['toggleLive', 'Switch on and off'], ['setLive', 'Put on air'], ['setOff', 'Take off air']];
const RUN = [['toggleLive', 'Start and stop'], ['setLive', 'Start'], ['setOff', 'Stop']];

function signals(resource) {
    const inputs = (resource?.attributes['input-descriptions'] ?? []).flatMap(group => group.inputs);
    return inputs.filter(input => input.type === 'signal').map(input => [`signals/${input.key}`, `Signal: ${input.name}`]);
}

function mediaCommands(source) {
    const commands = source.attributes['supported-media-control-commands'] ?? [];
    return commands.filter(command => !command.endsWith(':')) // those need a value
        .map(command => [`media-control/${command}`, `Media: ${command}`]);
}

export function jobsOf(mirror, show) {
    const job = (resource, actions, parent = '') =>
        ({target: `${parent}${resource.type}/${resource.id}`, name: nameOf(resource), actions});
    const all = type => mirror.children(show, type);
    const layerJobs = layer => {
        const variants = mirror.children(layer, 'variants');
        const own = job(layer, [...LAYER, ...signals(variants[0])]);
        return [own, ...variants.map(variant => ({
            ...job(variant, [...LAYER, ...signals(variant)], `${own.target}/`),
            title: `${own.name} › ${nameOf(variant)}`,
        }))];
    };
    const outputs = all('output-destinations').filter(output => output.attributes['is-api-start-stoppable']);
    const sources = all('sources').filter(source => !source.attributes['is-hidden']);
    const groups = {
        'Layers': all('layers').flatMap(layerJobs),
        'Layer Sets': all('layer-sets').map(set => job(set, [['recall', 'Recall']])),
        'Outputs': outputs.map(output => job(output, RUN)),
        'Sources': sources.map(source => job(source, [...mediaCommands(source), ...signals(source)])),
        'Show': [{target: '', name: 'Show', actions: RUN}],
    };
    return Object.entries(groups)
        .map(([title, jobs]) => ({title, jobs: jobs.filter(each => each.actions.length)}))
        .filter(group => group.jobs.length);
}
