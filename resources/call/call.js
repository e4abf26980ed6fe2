// The guest's end of a call. It speaks what libs/callroom/callprotocol/CallProtocol.h lists.

// From "turn://user:password@host:port?transport=tcp" to what browsers take.
function iceServer(address) {
    const [, scheme, user = '', password = '', rest] = address.match(/^(\w+):\/\/(?:([^:@]*):([^@]*)@)?(.*)$/) ?? [];
    return rest ? [{urls: `${scheme}:${rest}`, username: decodeURIComponent(user), credential: decodeURIComponent(password)}] : [];
}

// A TURN server that is listed without a login, say. With one that the browser refuses it would make no call at all.
function isUsable(server) {
    try {
        new RTCPeerConnection({iceServers: [server]}).close();
        return true;
    } catch (error) {
        console.error(error);
        return false;
    }
}

export class Call {
    #topic; #stream; #page; #socket; #peer; #attempt; #timer; #heartbeat;
    #iceServers = []; #failures = 0; #turn = Promise.resolve();
    #client = crypto.randomUUID();

    // The page hears waiting(text), connected(stream), refused(reason) and skin(skin).
    constructor(id, stream, page) {
        this.#topic = `room:${id}`;
        this.#stream = stream;
        this.#page = page;
        page.waiting('Joining…');
        this.#open();
    }

    leave() {
        this.#send('hangup', {});
        this.#endSocket();
        this.#endPeer();
    }

    // In the call that runs. The next one takes what is in the stream.
    replaceTrack(old, track) {
        this.#peer?.getSenders().find(sender => sender.track === old)?.replaceTrack(track).catch(console.error);
    }

    #open() {
        const socket = this.#socket = new WebSocket(new URL('socket/websocket', location).href.replace(/^http/, 'ws'));
        let isAnswered = true; // ends also one that does not open, for which browsers try for minutes
        this.#heartbeat = setInterval(() => {
            if (!isAnswered) return this.#reopen();
            isAnswered = false;
            this.#send('heartbeat', {}, 'phoenix');
        }, 10000);
        socket.onopen = () => this.#send('phx_join', {role: 'guest', client: this.#client});
        // One after the other: a candidate is of use only after its offer.
        socket.onmessage = ({data}) => {
            isAnswered = true;
            this.#turn = this.#turn.then(() => this.#hear(JSON.parse(data))).catch(console.error);
        };
        socket.onclose = () => this.#reopen();
    }

    // Who changes the network may not learn for minutes that the old way is dead, not even by closing it.
    #reopen() {
        this.#endSocket();
        if (this.#peer?.connectionState !== 'connected') this.#page.waiting('The connection was lost. Trying again…');
        this.#timer = setTimeout(() => this.#open(), 1000 << Math.min(this.#failures++, 3));
    }

    #endSocket() {
        this.#socket.onopen = this.#socket.onclose = this.#socket.onmessage = null;
        this.#socket.close();
        clearTimeout(this.#timer);
        clearInterval(this.#heartbeat);
    }

    #send(event, payload, topic = this.#topic) {
        if (this.#socket.readyState === WebSocket.OPEN) this.#socket.send(JSON.stringify({topic, event, payload, ref: event}));
    }

    async #hear({event, payload, ref}) {
        if (event === 'phx_reply' && ref === 'phx_join') {
            if (payload.status !== 'ok') return this.#page.refused(payload.response.reason);
            this.#failures = 0;
            if (this.#peer?.connectionState !== 'connected') this.#page.waiting('Waiting for the show…');
        } else if (event === 'arrived') {
            this.#iceServers = payload.iceServers.flatMap(iceServer).filter(isUsable);
        } else if (event === 'hangup' || (event === 'departed' && this.#peer?.connectionState !== 'connected')) {
            this.#endPeer();
            this.#page.waiting('Waiting for the show…');
        } else if (event === 'skin') {
            this.#page.skin(payload);
        } else if (event === 'offer') {
            await this.#answer(payload);
        } else if (event === 'candidate' && payload.attempt === this.#attempt) {
            await this.#peer?.addIceCandidate({candidate: payload.candidate, sdpMLineIndex: payload.sdpMLineIndex});
        }
    }

    async #answer({attempt, sdp}) {
        this.#endPeer();
        this.#page.waiting('Connecting…');
        this.#attempt = attempt;
        const peer = this.#peer = new RTCPeerConnection({iceServers: this.#iceServers, bundlePolicy: 'max-bundle'});
        peer.onicecandidate = ({candidate: found}) => {
            if (found) this.#send('candidate', {attempt, candidate: found.candidate, sdpMLineIndex: found.sdpMLineIndex});
        };
        peer.onconnectionstatechange = () => {
            if (peer.connectionState === 'connected') this.#page.connected(new MediaStream(peer.getReceivers().map(each => each.track)));
            else if (['disconnected', 'failed'].includes(peer.connectionState)) this.#reopen(); // the socket may have gone the same way
        };
        await peer.setRemoteDescription({type: 'offer', sdp});
        for (const track of this.#stream.getTracks()) peer.addTrack(track, this.#stream);
        const answer = await peer.createAnswer();
        // Unasked, a browser mixes what it hears down to one channel.
        await peer.setLocalDescription({type: 'answer', sdp: answer.sdp.replace('useinbandfec=1', '$&;stereo=1')});
        this.#send('answer', {attempt, sdp: peer.localDescription.sdp});
    }

    #endPeer() {
        this.#peer?.close();
        this.#peer = undefined;
    }
}
