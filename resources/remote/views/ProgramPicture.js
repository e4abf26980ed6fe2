import {address} from '../data/api.js';

const WIDTH_STEP = 160, FRAMES_A_SECOND = 15, RETRY_TIME = 2000;

// <program-picture path="…">: one stream in the size that is shown, for as long as it can be seen.
class ProgramPicture extends HTMLElement {
    #image = Object.assign(new Image(), {alt: 'Program output', hidden: true});
    #follow = () => this.#update();
    #resizing = new ResizeObserver(this.#follow);
    #sight = new IntersectionObserver(entries => {
        this.#isInSight = entries[entries.length - 1].isIntersecting;
        this.#update();
    });
    #isInSight = false;
    #stream = '';
    #retry;

    connectedCallback() {
        if (!this.shadowRoot) this.attachShadow({mode: 'open'}).append(this.#image);
        this.#image.part = 'image';
        this.#image.onerror = () => {
            this.#show('');
            this.#retry = setTimeout(this.#follow, RETRY_TIME);
        };
        this.#resizing.observe(this);
        this.#sight.observe(this);
        document.addEventListener('visibilitychange', this.#follow);
    }

    disconnectedCallback() {
        this.#resizing.disconnect();
        this.#sight.disconnect();
        document.removeEventListener('visibilitychange', this.#follow);
        this.#show('');
    }

    #update() {
        const width = Math.ceil(this.clientWidth * devicePixelRatio / WIDTH_STEP) * WIDTH_STEP;
        const query = {format: 'mjpeg', fps: FRAMES_A_SECOND, width, height: width * 9 / 16};
        this.#show(this.#isInSight && !document.hidden && width ? address(this.getAttribute('path'), query) : '');
    }

    #show(stream) {
        clearTimeout(this.#retry);
        if (stream === this.#stream) return;
        this.#stream = stream;
        this.#image.hidden = !stream;
        // The time keeps the browser from showing what is left of an earlier stream.
        stream ? this.#image.src = `${stream}&t=${Date.now()}` : this.#image.removeAttribute('src');
    }
}

customElements.define('program-picture', ProgramPicture);
