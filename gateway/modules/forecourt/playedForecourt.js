/* The page on which this machine plays a forecourt: pumps, gauges and the program that reports them. */
const $ = (selector, root = document) => root.querySelector(selector);
const stations = JSON.parse($("#stations").textContent);
const chosen = localStorage.getItem("pista.posto");
/**
 * A stored choice that no longer matches a station falls back to the first one. With an empty list
 * this is undefined, so every later use has to allow for that.
 */
const station = stations.find(({ orgId }) => orgId === chosen) ?? stations[0];
/**
 * 40 litres a minute, or about 0.667 a second: a tick of 250 ms adds about 0.167 L.
 */
const LITRES_A_SECOND = 40 / 60;
const litres = (value, digits = 3) =>
  value.toLocaleString("pt-BR", { minimumFractionDigits: digits, maximumFractionDigits: digits });
const money = (value) => value.toLocaleString("pt-BR", { style: "currency", currency: "BRL" });
/**
 * The epsilon matters only for small values: round(1.005, 2) gives 1.01 and not 1. At a
 * totaliser's 100,000 it is too small to change the sum.
 */
const round = (value, digits = 3) => Math.round((value + Number.EPSILON) * 10 ** digits) / 10 ** digits;

/**
 * Posts JSON under the station's token, or an empty one while nothing is paired. It throws the
 * server's message on a refusal, and also rejects if the answer is not JSON, so callers must
 * catch.
 */
async function call(path, body = {}, token = station?.token) {
  const answer = await fetch(`/api${path}`, {
    method: "POST",
    headers: { "Content-Type": "application/json", token: token ?? "" },
    body: JSON.stringify(body),
  });
  const data = await answer.json();
  if (!answer.ok) throw new Error(data.message ?? "Falha na chamada");
  return data;
}

$("#pair").addEventListener("submit", async (event) => {
  event.preventDefault();
  try {
    await call("/posto/pista/pareamento/conclui", { codigo: $("#code").value, nome: $("#pair").dataset.name });
    // The station's token and equipment reach this script only through the JSON in the page, so a
    // new pairing needs a reload.
    location.reload();
  } catch (error) {
    $("#pair-fault").textContent = error.message;
  }
});

/**
 * The page has this list only if there are two or more stations.
 */
const choice = $("#station");
if (choice) {
  choice.value = station.orgId;
  choice.addEventListener("change", () => {
    localStorage.setItem("pista.posto", choice.value);
    location.reload();
  });
}
// Without a station the page lacks the nozzle template, the log and the switches that play() looks
// up.
if (station) play();

function play() {
  // State is kept per token. Once kept, it prevails over the equipment and readings sent with the
  // page; before that, nozzle 3 without a reading begins at 103,000 and an unmeasured tank of
  // 15,000 L at 10,500.
  const key = `pista.${station.token.slice(0, 12)}`;
  const kept = JSON.parse(localStorage.getItem(key) ?? "null");
  const state = kept ?? {
    nozzles: station.bicos.map((nozzle) => ({
      ...nozzle,
      encerrante: nozzle.encerrante || 100000 + nozzle.numero * 1000,
    })),
    tanks: station.tanques.map((tank) => ({ ...tank, volume: tank.volume || tank.capacidade * 0.7 })),
    queue: [],
    measuredAt: 0,
  };
  // Fill-ups in progress, by nozzle number. Neither these nor the blocks are kept, so a reload
  // drops them; a dropped fill-up has not yet moved its totaliser or tank.
  const flows = new Map();
  const blocked = new Set();
  // Replaced as a whole by loadTags. Until its first answer the map is empty and lift refuses any
  // tag.
  let tags = new Map();
  const isOn = (name) => $(`[name=${name}]`).checked;
  const log = (text) => {
    const line = document.createElement("li");
    line.textContent = `${new Date().toLocaleTimeString("pt-BR")} ${text}`;
    $("#log").prepend(line);
    while ($("#log").children.length > 40) $("#log").lastChild.remove();
  };
  const keep = () => localStorage.setItem(key, JSON.stringify(state));
  // Compares as numbers, so that tank "01" matches 1.
  const tankOf = (nozzle) => state.tanks.find(({ numero }) => Number(numero) === Number(nozzle.tanque));

  // --- Pumps

  const template = $("#nozzle");
  const cards = new Map();
  for (const nozzle of state.nozzles) {
    const card = template.content.firstElementChild.cloneNode(true);
    $("h2", card).textContent = `Bico ${nozzle.numero}`;
    $(".fuel", card).textContent = `${nozzle.produto} · bomba ${nozzle.bomba}`;
    // One button serves both ways: a nozzle that is delivering is hung up, any other is lifted
    // with the form's values as limits.
    $("form", card).addEventListener("submit", (event) => {
      event.preventDefault();
      if (flows.has(nozzle.numero)) return hangUp(nozzle);
      const form = new FormData(event.target);
      lift(nozzle, {
        litros: Number(form.get("litros")),
        valor: Number(form.get("valor")),
        frentista: form.get("frentista"),
        tag: form.get("tag"),
      });
    });
    cards.set(nozzle.numero, card);
    $("#nozzles").append(card);
  }

  function lift(nozzle, { litros = 0, valor = 0, frentista = "", tag = "" } = {}) {
    if (blocked.has(nozzle.numero)) return log(`Bico ${nozzle.numero} está bloqueado`);
    // Moves the totaliser 7.5 L without a fill-up, so the next one begins above the figure at
    // which the last ended.
    if (isOn("jumps")) nozzle.encerrante = round(nozzle.encerrante + 7.5);
    const preset = nozzle.preset ?? {};
    const known = tags.get(tag);
    if (tag && !known) return log(`A tag ${tag} não pode abastecer`);
    // The lowest positive limit ends the fill-up; missing ones fail the comparison and drop out.
    // At 6.199 a litre, 20 L and R$ 100 give limits of 20 and about 16.132 L, so the amount wins.
    const limits = [
      litros,
      preset.litros,
      known?.limiteLitros,
      valor / nozzle.preco,
      (preset.valor ?? 0) / nozzle.preco,
    ].filter((limit) => limit > 0);
    // By an amount the pump ends at whole cents.
    const amount =
      limits.length && [valor, preset.valor].find((one) => one > 0 && one / nozzle.preco === Math.min(...limits));
    // The amount is set only if it gave the lowest limit; repeating the same division makes the
    // strict comparison hold. Without any limit the pump stops at 60 L.
    flows.set(nozzle.numero, {
      volume: 0,
      limit: limits.length ? Math.min(...limits) : 60,
      amount,
      from: nozzle.encerrante,
      frentista,
      tag,
    });
    // A preset serves one fill-up only.
    delete nozzle.preset;
    tellState();
  }

  function hangUp(nozzle) {
    const flow = flows.get(nozzle.numero);
    // The flow goes first, so that the card and the reported state already show the nozzle as
    // free.
    flows.delete(nozzle.numero);
    draw(nozzle);
    void tellState();
    if (!flow?.volume) return;
    const volume = round(flow.volume);
    // Counts from the figure at lifting with the rounded volume, so that the two readings differ
    // by the litres reported.
    nozzle.encerrante = round(flow.from + volume);
    const tank = tankOf(nozzle);
    if (tank) tank.volume = Math.max(0, round(tank.volume - volume));
    // The random id is what send later uses to take the fill-up off the queue. For the total, R$
    // 20 at 6.199 gives 3.226 L, which multiplies back to 19.997974 and would be cut to 19.99; a
    // fill-up that reached its amount therefore reports that amount.
    state.queue.push({
      origemId: crypto.randomUUID(),
      numBico: nozzle.numero,
      numBomba: nozzle.bomba,
      numTanque: nozzle.tanque,
      produtoNome: nozzle.produto,
      volume,
      precoUnitario: nozzle.preco,
      // Pumps show the amount without its fraction of a cent.
      valorTotal:
        flow.amount && volume >= round(flow.limit)
          ? flow.amount
          : Math.floor(round(volume * nozzle.preco, 6) * 100 + 1e-6) / 100,
      encerranteInicial: flow.from,
      encerranteFinal: nozzle.encerrante,
      dataHora: new Date().toISOString(),
      frentistaCodigo: flow.frentista,
      veiculoTag: flow.tag,
      nivelPreco: 0,
    });
    // Kept before sending, so a reload does not lose a fill-up that is still waiting.
    keep();
    log(`Bico ${nozzle.numero}: ${litres(volume)} L`);
    void send();
  }

  function draw(nozzle) {
    const flow = flows.get(nozzle.numero);
    const card = cards.get(nozzle.numero);
    card.classList.toggle("flows", Boolean(flow));
    // The totaliser shown includes the litres in flow, which hangUp adds to the nozzle itself at
    // the end.
    $(".price", card).textContent =
      `${money(nozzle.preco).replace(/,(\d\d)$/, "")},${(nozzle.preco % 1).toFixed(3).slice(2)} / L · ${litres(nozzle.encerrante + (flow?.volume ?? 0))}`;
    $(".amount", card).textContent = blocked.has(nozzle.numero)
      ? "Bloqueado"
      : flow
        ? `${litres(flow.volume)} L · ${money(flow.volume * nozzle.preco)}`
        : "Livre";
    $("button", card).textContent = flow ? "Pendurar" : "Levantar";
  }

  let last = Date.now();
  // Litres follow the time elapsed and not the number of ticks, so a browser that slows the timer
  // delays the display but loses no fuel.
  setInterval(() => {
    const now = Date.now();
    const speed = (isOn("fast") ? 10 : 1) * LITRES_A_SECOND;
    for (const nozzle of state.nozzles) {
      const flow = flows.get(nozzle.numero);
      if (flow) {
        // Capped at the limit, so the next line ends the fill-up at exactly that volume.
        flow.volume = Math.min(flow.limit, flow.volume + (speed * (now - last)) / 1000);
        if (flow.volume >= flow.limit) hangUp(nozzle);
      } else if (isOn("all")) lift(nozzle, { litros: 5 + Math.round(Math.random() * 40000) / 1000 });
      draw(nozzle);
    }
    last = now;
  }, 250);

  // --- The program beside them

  let sending = false;
  // Sends one batch at a time, at most 200 fill-ups. On failure the queue stays as it was, and the
  // timer tries again a second later.
  async function send() {
    if (isOn("off") || sending || !state.queue.length) return;
    sending = true;
    const batch = state.queue.slice(0, 200);
    try {
      const { aceitos = [], recusas = [] } = await call("/posto/abastecimentos/recebe", {
        marca: "Bomba simulada",
        abastecimentos: batch,
      });
      // Leaves before the queue is touched, so the same ids go out again; the finally block still
      // frees the next sending.
      if (isOn("lost")) return log("A resposta se perdeu: o lote vai de novo");
      for (const { origemId, motivo } of recusas) log(`Recusado (${origemId.slice(0, 8)}): ${motivo}`);
      // Refused fill-ups leave the queue too, or they would be sent again every second.
      const done = new Set([...aceitos, ...recusas.map(({ origemId }) => origemId)]);
      // Filters the present queue and not the batch, since nozzles may have been hung up during
      // the call.
      state.queue = state.queue.filter(({ origemId }) => !done.has(origemId));
      keep();
    } catch (error) {
      log(`Abastecimentos não enviados: ${error.message}`);
    } finally {
      sending = false;
    }
  }

  let toldAt = 0;
  async function tellState() {
    if (isOn("off")) return;
    // Set before the call, so that the timer's ten seconds count from the attempt, even a failed
    // one.
    toldAt = Date.now();
    const bicos = state.nozzles.map((nozzle) => {
      const flow = flows.get(nozzle.numero);
      return {
        numero: nozzle.numero,
        bomba: nozzle.bomba,
        tanque: nozzle.tanque,
        produto: nozzle.produto,
        preco: nozzle.preco,
        estado: blocked.has(nozzle.numero)
          ? "ESTADO_BICO_BLOQUEADO"
          : flow
            ? "ESTADO_BICO_ABASTECENDO"
            : "ESTADO_BICO_LIVRE",
        volumeParcial: round(flow?.volume ?? 0),
        valorParcial: round((flow?.volume ?? 0) * nozzle.preco, 2),
        encerrante: round(nozzle.encerrante + (flow?.volume ?? 0)),
      };
    });
    await call("/posto/pista/estado", {
      aceitaComandos: true,
      bicos,
      tanques: state.tanks.map(({ numero, capacidade }) => ({ numero, capacidade })),
    }).catch((error) => log(error.message));
  }

  // Keyed by the command's tipo; a new kind of command needs an entry here, or obey throws.
  const works = {
    TIPO_PRECO: (nozzle, { precoAvista }) => (nozzle.preco = precoAvista),
    TIPO_BLOQUEIA: (nozzle) => blocked.add(nozzle.numero),
    TIPO_LIBERA: (nozzle) => blocked.delete(nozzle.numero),
    // limiteValor holds the figure for both kinds: money for LIMITE_VALOR, otherwise litres. It
    // waits on the nozzle for the next lift.
    TIPO_PRESET: (nozzle, { limite, limiteValor }) =>
      (nozzle.preset = limite === "LIMITE_VALOR" ? { valor: limiteValor } : { litros: limiteValor }),
  };
  async function obey() {
    if (isOn("off")) return;
    const { comandos = [] } = await call("/posto/comandos/pendentes").catch(() => ({}));
    for (const command of comandos) {
      // A command without a nozzle number applies to all nozzles of its pump.
      const own = state.nozzles.filter(({ numero, bomba }) =>
        command.numeroBico ? numero === command.numeroBico : bomba === command.numeroBomba,
      );
      const isBusy = command.tipo === "TIPO_PRECO" && own.some(({ numero }) => flows.has(numero));
      // A price changes between two customers.
      if (isBusy) continue;
      const executado = own.length > 0 && !isOn("fails");
      if (executado) for (const nozzle of own) works[command.tipo](nozzle, command);
      void tellState();
      keep();
      log(`${command.tipo.slice(5)} no bico ${command.numeroBico}: ${executado ? "feito" : "falhou"}`);
      if (!isOn("lost"))
        await call("/posto/comandos/resultado", {
          id: command.id,
          executado,
          erro: executado ? "" : own.length ? "A bomba não respondeu" : "Bico desconhecido",
        }).catch((error) => log(error.message));
    }
  }

  async function measure() {
    // Set before the call, so that the timer does not start a second measurement meanwhile.
    state.measuredAt = Date.now();
    drawTanks();
    keep();
    const dataHora = new Date().toISOString();
    // The level is the filled share of 2500: 10,500 of 15,000 L gives 1750.
    const leituras = state.tanks.map(({ numero, volume, capacidade }) => ({
      tanqueNumero: Number(numero),
      volume: round(volume, 1),
      agua: 2,
      temperatura: 24.5,
      nivel: Math.round((volume / capacidade) * 2500),
      dataHora,
    }));
    const { tanquesSemCadastro = [] } = await call("/posto/medicoes/recebe", { leituras }).catch(
      (error) => (log(error.message), {}),
    );
    log(
      tanquesSemCadastro.length ? `Medido. Sem cadastro: tanque ${tanquesSemCadastro.join(", ")}` : "Tanques medidos",
    );
  }

  function drawTanks() {
    $("#tanks").replaceChildren(
      ...state.tanks.map((tank) => {
        const line = document.createElement("li");
        const button = document.createElement("button");
        button.textContent = "Receber 5.000 L";
        button.addEventListener("click", () => {
          // A delivery stops at the tank's capacity: 12,000 L in a tank of 15,000 become 15,000.
          tank.volume = Math.min(tank.capacidade, tank.volume + 5000);
          keep();
          drawTanks();
        });
        line.append(`Tanque ${tank.numero}: ${litres(tank.volume, 0)} de ${litres(tank.capacidade, 0)} L `, button);
        return line;
      }),
    );
  }

  const loadTags = async () => {
    if (!isOn("off"))
      tags = new Map(((await call("/posto/veiculos/tags").catch(() => ({}))).tags ?? []).map((one) => [one.tag, one]));
  };
  $("#measure").addEventListener("click", measure);
  drawTanks();
  void loadTags();
  void tellState();
  setInterval(loadTags, 30000);
  setInterval(() => {
    // Reports every second while fuel flows, otherwise about every ten, so the station is still
    // heard from when idle.
    if (flows.size || Date.now() - toldAt > 10000) void tellState();
    void send();
    void obey();
    drawTanks();
    // measuredAt begins at 0, so a new state is measured on the first tick, and then every ten
    // minutes.
    if (!isOn("off") && Date.now() - state.measuredAt > 600000) void measure();
  }, 1000);
}
