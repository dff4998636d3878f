/** The page "/telefone": a telephone outside the company, connected by real WebRTC audio. */
import { demoPage } from "../../../core/pages.ts";
import { PASS, telephoneAddress } from "./telephone.ts";

/**
 * `[hidden]` needs `!important` because `.row` sets `display: flex`, which would otherwise win
 * over the browser's own rule and leave the buttons of another state on the screen. The select
 * inside a label sets its own colour, since it would inherit the muted one of the label. The
 * variables `--card`, `--line` and `--muted` are used but not defined here, so the surrounding
 * page has to supply them.
 */
const style = `
  button, select { font: inherit; color: inherit; background: var(--card); border: 1px solid var(--line); border-radius: 8px; padding: 10px 14px; }
  button { cursor: pointer; } button.yes { background: #15803d; border-color: #15803d; color: #fff; } button.no { background: #b91c1c; border-color: #b91c1c; color: #fff; }
  .phone { display: grid; gap: 16px; max-width: 320px; margin: 24px auto; padding: 24px; border: 1px solid var(--line); border-radius: 28px; background: var(--card); }
  .screen { display: grid; align-content: center; min-height: 140px; text-align: center; } .screen strong { font-size: 20px; } .screen span { color: var(--muted); }
  .row { display: flex; gap: 8px; } .row > * { flex: 1; min-width: 0; } label { display: grid; gap: 4px; font-size: 13px; color: var(--muted); } label select { color: CanvasText; width: 100%; }
  label.check { display: flex; align-items: center; } [hidden] { display: none !important; } #fault { min-height: 20px; margin: 0; color: #c0392b; text-align: center; }
`;

/**
 * The script finds these elements by id, so an id can only change in both places. `show` displays
 * at most one of the blocks `ringing`, `talking` and `idle`; an outgoing call that still waits
 * uses `talking` as well, so it can be cancelled with the same button. The `busy` box is read when
 * a call comes in: the page then connects briefly and hangs up with "busy", even if it has no call
 * of its own. The `sound` element gets its stream only when the peer connection delivers a track.
 */
const body = `
  <div class="phone">
    <div class="screen" role="status"><strong id="who"></strong><span id="state">Ligando o aparelho…</span></div>
    <div class="row" id="ringing" hidden><button class="yes" id="accept">Atender</button><button class="no" id="refuse">Recusar</button></div>
    <div class="row" id="talking" hidden><button class="no" id="end">Desligar</button></div>
    <div id="idle" style="display:grid;gap:12px">
      <label>Este aparelho é de <select id="person"></select></label>
      <label>Empresa <select id="org"></select></label>
      <button class="yes" id="call">Ligar para a empresa</button>
      <label class="check"><input type="checkbox" id="busy"> linha ocupada</label>
    </div>
    <p id="fault" role="alert"></p>
    <audio id="sound" autoplay></audio>
  </div>`;

/**
 * `call` holds the one current call, and steps that wait compare it with their own copy, since
 * hanging up clears it meanwhile: a line that arrives after the user gave up is hung up at once.
 * An offer comes over the socket and `connect` posts the answer, for which `askTelephone` waits 6
 * seconds. ICE gathering gets at most 1.5 of them, because candidates travel only inside that one
 * answer. Directions become `sendrecv` before answering, so `speak` can add the microphone later
 * without a new offer. An empty socket message is a ping and must be answered with `{}`.
 */
const script = `
  const $ = (id) => document.getElementById(id);
  const ask = async (name, more = {}) => {
    const response = await fetch("/api/played-telephone/" + name, { method: "POST", headers: { "Content-Type": "application/json" }, body: JSON.stringify({ pass: "${PASS}", ...more }) });
    const answer = await response.json();
    $("fault").textContent = response.ok ? "" : answer.message || "Não deu certo.";
    if (!response.ok) throw new Error(answer.message);
    return answer;
  };
  let call;
  let tone;
  function sound(on) {
    clearInterval(tone);
    if (!on) return;
    const ring = () => {
      try {
        const context = new AudioContext(), oscillator = context.createOscillator(), gain = context.createGain();
        gain.gain.value = 0.1; oscillator.frequency.value = 440; oscillator.connect(gain).connect(context.destination); oscillator.start(); oscillator.stop(context.currentTime + 0.8);
        setTimeout(() => context.close(), 1200);
      } catch {}
    };
    ring(); tone = setInterval(ring, 3000);
  }
  function show(state, text, who = "") {
    $("ringing").hidden = state !== "ringing"; $("talking").hidden = state !== "talking" && state !== "calling"; $("idle").hidden = state !== "idle"; $("idle").style.display = state === "idle" ? "grid" : "none";
    $("who").textContent = who; $("state").textContent = text; sound(state === "ringing");
    document.title = state === "ringing" ? "Tocando · Telefone" : "Telefone · Orbiva";
  }
  function over(text) {
    call?.peer?.close(); call?.microphone?.getTracks().forEach((track) => track.stop()); call = undefined;
    show("idle", text || "Pronto para ligações");
  }
  /** Plays the text as the caller's voice once the call is accepted. */
  async function speak(own) {
    try { own.microphone = await navigator.mediaDevices.getUserMedia({ audio: true }); } catch { $("fault").textContent = "Sem microfone: você só ouve."; return; }
    if (call !== own) return own.microphone.getTracks().forEach((track) => track.stop());
    await own.peer?.getSenders()[0]?.replaceTrack(own.microphone.getAudioTracks()[0]);
  }
  async function connect(own, sdp) {
    const peer = (own.peer = new RTCPeerConnection());
    peer.ontrack = ({ track }) => { $("sound").srcObject = new MediaStream([track]); };
    await peer.setRemoteDescription({ type: "offer", sdp });
    for (const transceiver of peer.getTransceivers()) transceiver.direction = "sendrecv";
    await peer.setLocalDescription(await peer.createAnswer());
    await new Promise((done) => { if (peer.iceGatheringState === "complete") return done(); peer.onicegatheringstatechange = () => peer.iceGatheringState === "complete" && done(); setTimeout(done, 1500); });
    await ask("answer", { line: own.line, sdp: peer.localDescription.sdp });
  }
  const take = {
    async dial({ line, number, company, sdp }) {
      if (call || $("busy").checked) {
        const other = { line };
        await connect(other, sdp); await ask("hang-up", { line, status: "busy" }); other.peer.close();
        return;
      }
      const own = (call = { line });
      await connect(own, sdp);
      if (call === own) show("ringing", company + " está ligando para " + number, "Ligação da empresa");
    },
    async answered({ line, sdp }) {
      if (call?.line !== line) return;
      await connect(call, sdp); show("talking", "Em ligação", $("org").selectedOptions[0]?.text); void speak(call);
    },
    over({ line, status }) { if (call?.line === line) over({ MISSED: "Ninguém atendeu", DECLINED: "A empresa não pôde atender" }[status] || "Ligação encerrada"); },
  };
  $("accept").onclick = async () => {
    const own = call;
    if (!own) return;
    show("talking", "Em ligação", "Empresa"); void speak(own);
    const answer = await ask("pick-up", { line: own.line }).catch(() => ({ over: true }));
    if (answer.over) over("A ligação já tinha terminado");
  };
  const hangUp = () => { const line = call?.line; over("Ligação encerrada"); if (line) void ask("hang-up", { line }).catch(() => {}); };
  $("refuse").onclick = $("end").onclick = hangUp;
  $("call").onclick = async () => {
    if (call) return;
    const own = (call = {});
    show("calling", "Chamando…", $("org").selectedOptions[0]?.text);
    try {
      const { line } = await ask("call", { org: $("org").value, number: $("person").value });
      if (call !== own) return void ask("hang-up", { line });
      if (line) own.line = line; else over("Ninguém pode atender agora");
    } catch { over("Não foi possível ligar"); }
  };
  function listen() {
    const socket = new WebSocket(location.origin.replace("http", "ws") + "/realtime");
    socket.onopen = () => socket.send('{"id":1,"connect":{}}');
    socket.onmessage = ({ data }) => {
      for (const text of data.split("\\n")) {
        const message = JSON.parse(text);
        if (!Object.keys(message).length) socket.send("{}");
        if (message.id === 1) socket.send(JSON.stringify({ id: 2, subscribe: { channel: "${telephoneAddress}" } }));
        if (message.id === 2 && !call) show("idle", "Pronto para ligações");
        const told = message.push?.pub?.data;
        if (told) Promise.resolve(take[told.event]?.(told.data)).catch((error) => { $("fault").textContent = "A ligação não se conectou: " + error.message; });
      }
    };
    // Reload after a restart of the server, which makes a new secret.
    socket.onclose = () => { show("idle", "Sem linha: conectando de novo…"); setTimeout(async () => { (await fetch("/api/health").catch(() => ({}))).ok ? location.reload() : listen(); }, 2000); };
  }
  ask("list").then(({ companies, people }) => {
    $("org").replaceChildren(...companies.map(({ id, name }) => new Option(name, id)));
    $("person").replaceChildren(...people.map(({ name, phone }) => new Option(name + " · " + phone, phone)));
    $("call").disabled = !companies.length;
    if (!companies.length) $("fault").textContent = "Nenhuma empresa tem uma linha telefônica.";
    listen();
  });
`;

/**
 * Built once when the module loads, with PASS and the channel address already written into the
 * script, so both stay valid as long as this process runs. After a restart an open page still
 * holds the old values. Its socket closes then, and every 2 seconds the page asks for the server's
 * health: it reloads once that succeeds, and otherwise tries to open the socket again.
 */
const page = demoPage({
  title: "Telefone",
  intro:
    "Um telefone fora da empresa. Ligações feitas no atendimento tocam aqui, para qualquer número, e daqui se liga para a empresa.",
  body,
  style,
  script,
});

/**
 * Extends the content security policy so that the audio element may play media streams; the other
 * members of the page stay as they are. Browsers use only the first occurrence of a directive, so
 * this addition would have no effect if the policy from `demoPage` ever got its own `media-src`.
 * The `!` relies on `demoPage` setting a policy: without one, the text would begin with
 * "undefined".
 */
export const telephonePage = { ...page, policy: `${page.policy!}; media-src 'self' blob: mediastream:` };
