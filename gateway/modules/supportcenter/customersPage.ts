/** The page "/clientes": the telephone of a simulated customer, with one channel as he sees it. */
import { randomUUID } from "node:crypto";
import { demoPage } from "../../core/pages.ts";

/** A secret with which the page "/clientes" identifies itself, new after each start. */
export const PASS = randomUUID();

/**
 * The script relies on several of these rules: it gives the company's messages the class `own`,
 * which moves them to the right, and marks the chosen customer with `aria-pressed`. The fixed
 * height of `.phone` makes `.talk` scroll inside it, which `draw` needs to jump to the newest
 * message. `pre-wrap` keeps the line breaks of a message, as its text is set as plain text.
 * Colours come from variables such as `--card` and `--accent`, which are not defined here, so the
 * surrounding page has to supply them.
 */
const style = `
  body { max-width: 1080px; }
  button, select, input, textarea { font: inherit; color: inherit; background: var(--card); border: 1px solid var(--line); border-radius: 6px; padding: 6px 10px; }
  button { cursor: pointer; } button.main { background: var(--accent); color: var(--on); border-color: var(--accent); }
  .bar { display: flex; flex-wrap: wrap; gap: 8px; margin: 16px 0; align-items: center; }
  .desk { display: grid; grid-template-columns: 240px 1fr; gap: 16px; }
  .people { display: flex; flex-direction: column; gap: 4px; } .people button { text-align: left; } .people [aria-pressed=true] { border-color: var(--accent); box-shadow: inset 3px 0 var(--accent); }
  .people small { display: block; color: var(--muted); }
  .phone { display: flex; flex-direction: column; height: 68vh; border: 1px solid var(--line); border-radius: 12px; background: var(--card); overflow: hidden; }
  .talk { flex: 1; overflow: auto; padding: 12px; display: flex; flex-direction: column; gap: 6px; }
  .talk p { margin: 0; max-width: 75%; padding: 8px 12px; border-radius: 10px; background: var(--page); white-space: pre-wrap; overflow-wrap: anywhere; align-self: flex-start; }
  .talk p.own { align-self: flex-end; background: color-mix(in srgb, var(--accent) 18%, var(--card)); }
  .talk blockquote { margin: 0 0 4px; padding-left: 8px; border-left: 3px solid var(--accent); color: var(--muted); font-size: 13px; }
  .talk img { display: block; max-width: 240px; border-radius: 6px; } .talk audio { display: block; max-width: 240px; }
  .talk small { display: block; color: var(--muted); font-size: 11px; } .talk small button { padding: 0 4px; border: 0; background: none; font-size: 11px; text-decoration: underline; }
  form { display: flex; gap: 8px; padding: 8px; border-top: 1px solid var(--line); } form textarea { flex: 1; resize: none; height: 40px; box-sizing: border-box; }
  fieldset { display: flex; flex-wrap: wrap; gap: 12px; border: 0; padding: 8px 12px; margin: 0; border-bottom: 1px solid var(--line); font-size: 13px; } fieldset input { padding: 0; }
  #fault { color: #c0392b; min-height: 20px; margin: 0; }
  @media (max-width: 700px) { .desk { grid-template-columns: 1fr; } .people { flex-direction: row; overflow: auto; } .people button { flex: none; } }
`;

/**
 * The script finds elements by these ids, so rename both together. The checkbox names are the
 * members of `Habits`: the script reads and writes them by name, and a new habit needs only a box
 * here to be shown and sent. The option values of `pace` are sent as they are, and the empty one
 * stands for no movement. Only "Enviar" lacks `type="button"`, so it alone submits the form;
 * without that type the others would also send the text. The file input is hidden and opened
 * through "Anexar".
 */
const body = `
  <div class="bar">
    <select id="org" aria-label="Empresa"></select>
    <select id="channel" aria-label="Canal"></select>
    <label>Movimento <select id="pace"><option value="">parado</option><option value="calm">uma mensagem por minuto</option><option value="busy">três por segundo</option></select></label>
  </div>
  <p id="fault" role="alert"></p>
  <div class="desk">
    <div class="people" id="people"></div>
    <div class="phone">
      <fieldset id="habits">
        <label><input type="checkbox" name="reads"> lê na hora</label>
        <label><input type="checkbox" name="isOff"> celular desligado</label>
        <label><input type="checkbox" name="blocks"> bloqueou a empresa</label>
        <label><input type="checkbox" name="hasNoWhatsApp"> sem WhatsApp</label>
        <label><input type="checkbox" name="isAway"> responde e-mails sozinho</label>
      </fieldset>
      <div class="talk" id="talk" aria-live="polite"></div>
      <form id="write">
        <input type="file" id="file" hidden multiple>
        <button type="button" id="attach" title="Anexar">Anexar</button>
        <button type="button" id="voice" title="Mandar uma mensagem de voz de exemplo">Voz</button>
        <button type="button" id="contact" title="Mandar um contato">Contato</button>
        <textarea id="text" placeholder="Escreva como o cliente" aria-label="Mensagem do cliente"></textarea>
        <button class="main">Enviar</button>
        <button type="button" id="device" title="Como quem responde no próprio celular da empresa, fora do sistema">Responder pela empresa</button>
      </form>
    </div>
  </div>`;

// Makes a short tone as a sound file for voice messages.
const script = `
  const $ = (id) => document.getElementById(id);
  const state = { org: "", channel: "", customer: "", replyTo: "", drawn: "" };
  async function ask(name, more) {
    const { org, channel, customer } = state;
    const response = await fetch("/api/played-customers/" + name, { method: "POST", headers: { "Content-Type": "application/json" }, body: JSON.stringify({ pass: "${PASS}", org, channel, customer, ...more }) });
    const answer = await response.json();
    $("fault").textContent = response.ok ? "" : answer.message || "Não deu certo.";
    if (!response.ok) throw new Error(answer.message);
    return answer;
  }
  const make = (tag, text, more = {}) => Object.assign(document.createElement(tag), { textContent: text || "" }, more);
  function fill(select, entries, value) {
    const key = JSON.stringify(entries);
    if (select.dataset.key !== key) { select.dataset.key = key; select.replaceChildren(...entries.map(({ id, text }) => make("option", text, { value: id }))); }
    select.value = value;
  }
  const ticks = { SENT: "✓", DELIVERED: "✓✓", READ: "lida" };
  function bubble(message) {
    const p = make("p", "", { className: message.own ? "own" : "" });
    if (message.quote) p.append(make("blockquote", message.quote));
    for (const file of message.files) {
      const type = file.contentType;
      if (type.startsWith("image/")) p.append(make("img", "", { src: file.link, alt: file.name }));
      else if (type.startsWith("audio/")) p.append(make("audio", "", { src: file.link, controls: true }));
      else p.append(make("a", file.name, { href: file.link, target: "_blank" }));
    }
    p.append(message.deleted ? make("em", "Mensagem apagada") : make("span", message.text));
    const line = make("small", new Date(message.at).toLocaleTimeString("pt-BR", { hour: "2-digit", minute: "2-digit" }) + (message.edited ? " · editada" : "") + (message.reactions.length ? " " + message.reactions.join("") : "") + " ");
    if (!message.automatic && !message.deleted) {
      line.append(make("button", "responder", { type: "button", onclick: () => { state.replyTo = message.id; $("text").placeholder = "Resposta a: " + message.text.slice(0, 40); $("text").focus(); } }));
      if (message.own) line.append(make("button", "apagar", { type: "button", onclick: () => ask("delete", { message: message.id }).then(draw) }));
      else line.append(make("button", "👍", { type: "button", onclick: () => ask("react", { message: message.id, emoji: "👍" }).then(draw) }));
    }
    p.append(line);
    return p;
  }
  async function draw() {
    const answer = await ask("list");
    Object.assign(state, { org: answer.org, channel: answer.channel, customer: answer.customer });
    fill($("org"), answer.companies.map(({ id, name }) => ({ id, text: name })), answer.org);
    fill($("channel"), answer.channels.map(({ id, name, kind }) => ({ id, text: kind + ": " + name })), answer.channel);
    $("pace").value = answer.movement;
    $("people").replaceChildren(...answer.customers.map((one) => {
      const button = make("button", one.name, { type: "button", ariaPressed: one.id === answer.customer, onclick: () => { state.customer = one.id; state.replyTo = ""; draw(); } });
      button.append(make("small", one.phone));
      return button;
    }));
    const { habits } = answer.customers.find(({ id }) => id === answer.customer);
    for (const box of $("habits").querySelectorAll("input")) box.checked = Boolean(habits[box.name]);
    const key = JSON.stringify([answer.channel, answer.customer, answer.messages.map(({ files, ...message }) => message)]);
    if (key === state.drawn) return;
    state.drawn = key;
    $("talk").replaceChildren(...answer.messages.map(bubble));
    $("talk").scrollTop = $("talk").scrollHeight;
  }
  const read = (file) => new Promise((done) => { const reader = new FileReader(); reader.onload = () => done({ name: file.name, contentType: file.type, base64Content: reader.result.split(",")[1] }); reader.readAsDataURL(file); });
  async function send(more) {
    await ask("write", { replyTo: state.replyTo, ...more });
    state.replyTo = ""; $("text").placeholder = "Escreva como o cliente";
    await draw();
  }
  function tone() {
    const rate = 8000, count = rate * 2, bytes = new Uint8Array(44 + count), view = new DataView(bytes.buffer);
    [..."RIFF"].forEach((c, i) => (bytes[i] = c.charCodeAt(0))); view.setUint32(4, 36 + count, true); [..."WAVEfmt "].forEach((c, i) => (bytes[8 + i] = c.charCodeAt(0)));
    view.setUint32(16, 16, true); view.setUint16(20, 1, true); view.setUint16(22, 1, true); view.setUint32(24, rate, true); view.setUint32(28, rate, true); view.setUint16(32, 1, true); view.setUint16(34, 8, true);
    [..."data"].forEach((c, i) => (bytes[36 + i] = c.charCodeAt(0))); view.setUint32(40, count, true);
    for (let i = 0; i < count; i++) bytes[44 + i] = 128 + 50 * Math.sin((i / rate) * 6.283 * (220 + 60 * Math.sin(i / 900))) * Math.sin((i / count) * 3.14);
    return btoa(String.fromCharCode(...bytes.subarray(0, 8000))+String.fromCharCode(...bytes.subarray(8000)));
  }
  $("write").onsubmit = async (event) => { event.preventDefault(); const text = $("text").value; if (!text.trim()) return; await send({ text }); $("text").value = ""; };
  $("text").onkeydown = (event) => { if (event.key === "Enter" && !event.shiftKey) { event.preventDefault(); $("write").requestSubmit(); } };
  $("device").onclick = async () => { const text = $("text").value; if (!text.trim()) return; await ask("device", { text }); $("text").value = ""; await draw(); };
  let typed = 0;
  $("text").oninput = () => { if (Date.now() - typed > 3000) { typed = Date.now(); ask("typing", { text: $("text").value }); } };
  $("attach").onclick = () => $("file").click();
  $("file").onchange = async () => { await send({ text: $("text").value, files: await Promise.all([...$("file").files].map(read)) }); $("text").value = ""; $("file").value = ""; };
  $("voice").onclick = () => send({ files: [{ name: "audio.wav", contentType: "audio/wav", base64Content: tone() }], facts: { spoken: "Oi, tudo bem? Queria saber se o queijo já chegou." } });
  $("contact").onclick = () => send({ text: "Contato: Padaria do Zé, (31) 3222-1100", facts: { shared_contact: "true" } });
  $("org").onchange = () => { state.org = $("org").value; state.channel = ""; draw(); };
  $("channel").onchange = () => { state.channel = $("channel").value; draw(); };
  $("pace").onchange = () => ask("movement", { pace: $("pace").value });
  $("habits").onchange = () => ask("habits", { habits: Object.fromEntries([...$("habits").querySelectorAll("input")].map((box) => [box.name, box.checked])) });
  $("talk").onclick = () => ask("read");
  draw();
  setInterval(() => document.hidden || draw().catch(() => {}), 1500);
`;

/**
 * The script starts with an empty state; the first `list` answer supplies company, channel and
 * customer, which later requests send back along with `PASS`. `PASS` is written into the script
 * when the module loads, so a page left open over a restart keeps sending the old value until it
 * is reloaded. `draw` runs every 1.5 seconds while the page is visible, but rebuilds the
 * conversation only when its key changes. Otherwise each round would stop a playing audio and
 * scroll down. Files are not part of that key. `tone` builds two seconds of sound: 44 header bytes
 * and 16,000 samples.
 */
const page = demoPage({
  title: "Clientes",
  intro:
    "Dez clientes de demonstração, com celular e e-mail. O que você escreve aqui chega ao atendimento da empresa, e as respostas aparecem aqui. Um clique na conversa marca tudo como lido.",
  body,
  style,
  script,
});

/**
 * Conversations show attachments as `img` and `audio` elements, whose links must come from the
 * page's own origin under these two directives; a `data:` or `blob:` link would not load. In a
 * content security policy the first occurrence of a directive counts, so the additions take effect
 * only while the policy of `demoPage` does not name `img-src` or `media-src` itself. The policy
 * must also be present: the `!` merely quiets the compiler, and an undefined one would end up as
 * text in the result. The spread leaves `page` itself unchanged.
 */
export const customersPage = { ...page, policy: `${page.policy!}; img-src 'self'; media-src 'self'` };
