/** The page "/pista" simulates pumps, gauges and the agent, by the agent's own calls. */
import { readFileSync } from "node:fs";
import { companyName } from "../../../src/core/config/companyName.ts";
import { forbidden } from "../../core/errors.ts";
import { Context } from "../../core/context.ts";
import { clientSettings, definePage, demoPage, escapeHtml } from "../../core/pages.ts";
import { agentOf, PLAYED, tokenOf } from "./agent.ts";
import { fillUps } from "./fillUps.ts";
import { lastMeasurement } from "./shared/measurements.ts";

const PATH = "/pista";
/**
 * Read once when the module loads, so a change to the script shows only after a restart.
 */
const script = readFileSync(new URL("./playedForecourt.js", import.meta.url), "utf8");

/**
 * The order matters: a fuel's position gives its tank, "01" to "03", and the nozzles below refer
 * to it by index.
 */
const fuels = [
  ["GASOLINA COMUM", 6.199],
  ["ETANOL COMUM", 4.299],
  ["DIESEL S10", 5.899],
] as const;
/** Default equipment: four pumps with two nozzles each, on three tanks. */
const usual = {
  bicos: Array.from({ length: 8 }, (_, index) => {
    // Every fourth nozzle sells diesel, the others alternate: pumps 01 and 03 get petrol and
    // ethanol, pumps 02 and 04 petrol and diesel.
    const fuel = index % 4 === 3 ? 2 : index % 2;
    // Index 5, for example, is nozzle 6 on pump "03", with ethanol from tank "02".
    return {
      numero: index + 1,
      bomba: String(Math.floor(index / 2) + 1).padStart(2, "0"),
      tanque: `0${fuel + 1}`,
      produto: fuels[fuel]![0],
      preco: fuels[fuel]![1],
    };
  }),
  tanques: fuels.map((_, index) => ({ numero: `0${index + 1}`, capacidade: 15_000 })),
};

/**
 * The script puts the class flows on a nozzle's card while it delivers, which colours its border.
 */
const style = `
  body { max-width: 1180px; }
  #nozzles { display: grid; grid-template-columns: repeat(auto-fill, minmax(260px, 1fr)); gap: 12px; margin: 16px 0; }
  .nozzle { padding: 12px; border: 1px solid var(--line); border-radius: 6px; background: var(--card); }
  .nozzle.flows { border-color: var(--accent); }
  .nozzle h2 { margin: 0; font-size: 15px; }
  .nozzle p { margin: 2px 0; color: var(--muted); font-size: 13px; }
  .nozzle .amount { color: inherit; font: 600 18px/1.6 ui-monospace, monospace; }
  .nozzle form { display: grid; grid-template-columns: 1fr 1fr; gap: 6px; }
  .nozzle button { grid-column: 1 / -1; }
  input:not([type=checkbox]) { width: 100%; box-sizing: border-box; padding: 5px 8px; border: 1px solid var(--line); border-radius: 4px; background: var(--page); color: inherit; }
  button { padding: 6px 12px; border: 1px solid var(--line); border-radius: 4px; background: var(--card); color: inherit; cursor: pointer; }
  fieldset { display: flex; flex-wrap: wrap; gap: 4px 16px; border: 1px solid var(--line); border-radius: 6px; }
  #pair { display: flex; gap: 8px; align-items: center; max-width: 640px; }
  #log, #tanks { padding-left: 18px; font-size: 13px; }
`;

// Runs for each request and collects what the script needs to act as the agent: token, nozzles
// with their last totaliser, and tanks with their last volume. The script itself asks for none of
// this, so whatever it lacks here it has to make up.
definePage(PATH, (store, { headers }) => {
  // The page holds the tokens of simulated agents, so it is refused through a proxy or tunnel.
  if (headers.forwarded || headers["x-forwarded-for"] || headers.via)
    throw forbidden("A pista simulada só aparece na própria máquina.");
  const stations = new Context(store).orgs.list().flatMap((org) => {
    const { id: orgId = "" } = org;
    // Each company gets a context of its own, so that agent, fill-ups and measurements are read
    // for that company and not for another.
    const context = new Context(store, { orgId });
    const agent = agentOf(context);
    // Only stations paired under this page's own agent name are played. One with another agent, or
    // whose pairing is not complete, is left out, as its token has no place here.
    if (agent?.nome !== PLAYED || !agent.pareamentoId) return [];
    // Nozzles and tanks come from the same source: an agent without nozzles gets the whole default
    // equipment, while one with nozzles but no tanks gets an empty list of tanks.
    const { bicos, tanques } = agent.pista?.bicos?.length ? agent.pista : usual;
    // The final totaliser of the nozzle's latest fill-up by time, so that the simulation goes on
    // where the records end and shows no false jump. It is undefined for a nozzle without
    // fill-ups; the script then picks a figure itself.
    const reading = (numBico: number) =>
      fillUps(context).first({ match: { numBico }, orderBy: [{ fieldName: "dataHora", direction: "DESC" }] })
        ?.encerranteFinal;
    // Undefined totalisers and volumes vanish when this is written as JSON, and the script's
    // defaults take their place: a tank never measured starts at 70% of its capacity.
    return {
      orgId,
      nome: companyName(org),
      token: tokenOf(context, agent),
      bicos: bicos!.map((bico) => ({ ...bico, encerrante: reading(bico.numero!) })),
      tanques: (tanques ?? []).map((tanque) => ({
        ...tanque,
        volume: lastMeasurement(context, Number(tanque.numero))?.volume,
      })),
    };
  });
  const names = stations.map(({ nome }) => escapeHtml(nome ?? "")).join(" e ");
  // Without a station the body holds just the pairing form, and the script stops before it looks
  // for pumps. In the embedded JSON each "<" becomes an escape, so a company name containing a
  // closing script tag cannot end the element early; JSON.parse turns it back.
  return demoPage({
    title: "Pista simulada",
    intro: stations.length
      ? `Esta página é a pista de ${names}: as bombas, os tanques e o agente que fala com o sistema. Enquanto está aberta, o agente responde.`
      : "Esta página faz o papel das bombas e do agente da pista. Gere o código em Posto › Automação da pista e digite-o aqui.",
    style,
    script,
    body: `
      <script type="application/json" id="stations">${JSON.stringify(stations).replaceAll("<", "\\u003c")}</script>
      <form id="pair" data-name="${PLAYED}"><input id="code" inputmode="numeric" placeholder="Código de pareamento" aria-label="Código de pareamento"><button>Parear</button><span id="pair-fault" role="alert"></span>
        ${stations.length > 1 ? `<select id="station" aria-label="Posto">${stations.map(({ orgId, nome }) => `<option value="${escapeHtml(orgId)}">${escapeHtml(nome ?? "")}</option>`).join("")}</select>` : ""}</form>
      ${
        stations.length
          ? `
      <fieldset><legend>Experimente</legend>
        <label><input type="checkbox" name="fast"> Dez vezes mais rápido</label>
        <label><input type="checkbox" name="all"> Todos os bicos abastecem</label>
        <label><input type="checkbox" name="off"> Agente desligado</label>
        <label><input type="checkbox" name="fails"> Comandos falham</label>
        <label><input type="checkbox" name="lost"> Respostas se perdem</label>
        <label><input type="checkbox" name="jumps"> O encerrante salta</label>
      </fieldset>
      <div id="nozzles"></div>
      <button id="measure">Medir os tanques agora</button>
      <ul id="tanks"></ul>
      <ul id="log" aria-label="O que aconteceu"></ul>
      <template id="nozzle"><section class="nozzle"><h2></h2><p class="fuel"></p><p class="price"></p><p class="amount"></p>
        <form><input name="litros" type="number" step="0.001" min="0" placeholder="Litros" aria-label="Litros"><input name="valor" type="number" step="0.01" min="0" placeholder="Valor" aria-label="Valor">
        <input name="frentista" placeholder="Cartão do frentista" aria-label="Cartão do frentista"><input name="tag" placeholder="Tag do veículo" aria-label="Tag do veículo"><button></button></form>
      </section></template>`
          : ""
      }`,
  });
});

// Set as the module loads, from the same constant that defines the page, so that address and
// setting cannot drift apart.
clientSettings.forecourtUrl = PATH;
