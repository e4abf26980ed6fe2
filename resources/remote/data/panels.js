// velaCast keeps a surface's page open, unseen, for each surface that has a USB panel. This is what it asks the page.

// `currentSurface` answers null when there is none. Answers the function to call after each change.
export function servePanels(connection, currentSurface) {
    window.velaCastGetSurfaceButtons = () => {
        const surface = currentSurface();
        return (surface?.buttons ?? []).map(button => {
            const {x, y, width, height} = button;
            return {x, y, width, height, text: surface.textOf(button), liveState: surface.liveStateOf(button)};
        });
    };
    window.velaCastPressSurfaceButtonAt = (x, y) => {
        const surface = currentSurface(), button = surface?.buttonAt(x, y);
        if (button) surface.press(button);
    };

    let told = null, notice = '';
    return () => {
        if (!window.remoteSurfaceInteractor) return;
        if (notice !== connection.notice) window.remoteSurfaceInteractor.postMessage({type: 'notice', text: notice = connection.notice});
        if (!connection.isOpen) return;
        const buttons = JSON.stringify(window.velaCastGetSurfaceButtons());
        if (buttons === told) return;
        window.remoteSurfaceInteractor.postMessage({type: told === null ? 'navigationFinished' : 'buttonsChanged'});
        told = buttons;
    };
}
