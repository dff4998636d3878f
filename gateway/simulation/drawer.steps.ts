import type { ExtratoLancamentoJson } from "#schema/conciliacao/conciliacao_pb.js";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type {
  FechamentoCaixaJson,
  OperacaoCaixaResponseJson,
  SituacaoCaixaResponseJson,
} from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { HOLDER, launchLine } from "./bank.ts";
import { readStatement } from "./bank.steps.ts";
import { reais, type Moved } from "./paper.ts";
import { placeOf, UNSAID, untold } from "./sales.ts";
import { NotNow, step } from "./story.ts";
import { centres, ICE, type Colleague, type Town } from "./town.ts";

const DAY = 86_400_000;
const tills = ["Bruna", "Lia", "Ana"] as const;
const drawer = (town: Town, by: Colleague) => town.paper.lies(`drawer ${by}`);

const isHere = (place: string) => /^(drawer|safe|bank|acquirer)/.test(place);
/** Whether her drawer is as her last closing left it. */
const isUntouched = (town: Town, by: Colleague) => {
  const since = town.closings.findLast((closing) => closing.by === by)?.lines;
  return !town.paper.money.slice(since).some(({ from, to }) => [from, to].includes(`drawer ${by}`));
};

/** What somebody's slips say since her last closing: of Pix, and of sales on credit. */
function slips(town: Town, by: Colleague): { pix: number; card: number; credit: number } {
  const last = town.closings.findLast((closing) => closing.by === by);
  // Not what she has brought there herself, nor what went back to the customer since.
  const own = town.paper.money.slice(last?.lines).filter((line) => line.by === by && !isHere(line.from));
  const cameFor = (line: Moved) => (one: Moved) =>
    one.deal && one.deal === line.deal && one.to === line.from && one.at <= line.at;
  // Of two who were paid for one sale, each gives her own money back.
  // What only the bank had told is given back by the office, and was never hers.
  const brought = (line: Moved) => (one: Moved) =>
    one.by === line.by || (one.by === UNSAID && line.by === "office" && one.cents === line.cents);
  // The slip of a sale that its holder disputes stays with hers.
  const isOfHers = (line: Moved) =>
    line.to !== HOLDER &&
    own.some(cameFor(line)) &&
    (line.by === by || !town.paper.money.some((one) => brought(line)(one) && cameFor(line)(one)));
  const received = town.paper.money.filter((line) => own.includes(line) || isOfHers(line));
  return {
    pix: town.paper.lies("bank", received),
    card: town.paper.lies("acquirer", received),
    credit: town.slipsOf(by).reduce((sum, { cents }) => sum + cents, 0),
  };
}

/** Who counts what lies in her drawer, and closes it. */
export const closeTill = step<{ by: Colleague; lost?: number; forgetsSlips?: boolean; forgetsPix?: boolean }>({
  weight: 5,
  draw: (choice, town) => {
    const by = choice.one(tills.filter((name) => drawer(town, name)));
    return {
      by,
      lost: Math.min(drawer(town, by), choice.one([0, 0, 0, 500])),
      forgetsSlips: choice.one([false, true]),
    };
  },
  says: ({ by, lost = 0, forgetsSlips }, town) => {
    const { pix, card, credit } = slips(town, by);
    const counted = `${lost ? `${reais(lost)} less than there should be: ` : ""}${reais(drawer(town, by) - lost)} in her drawer, ${reais(pix)} by Pix, ${reais(card)} by card and ${reais(forgetsSlips ? 0 : credit)} on credit`;
    return `${by} counts ${counted}, and closes her till.`;
  },
  take: async ({ by, lost = 0, forgetsSlips, forgetsPix }, town) => {
    const counted = drawer(town, by) - lost;
    const { pix, card, credit } = slips(town, by);
    const last = town.closings.findLast((closing) => closing.by === by);
    const takenByOthers = town.paper.money
      .slice(last?.lines)
      .filter((line) => line.from === `drawer ${by}` && line.by !== by && !isHere(line.to))
      .reduce((sum, { cents }) => sum + cents, 0);
    // Nobody has taken away what she counted last, unless it was accepted.
    const waiting = town.lastWaiting(by);
    const { fechamentoCaixa } = await town.call<{ fechamentoCaixa: FechamentoCaixaJson }>(
      by,
      "POST",
      "/fechamento-caixa/rapido",
      {
        dinheiro: counted / 100,
        pix: forgetsPix ? 0 : pix / 100,
        cartaoCredito: card / 100,
        duplicata: forgetsSlips ? 0 : credit / 100,
        deAntes: (waiting?.found ?? 0) / 100,
      },
    );
    town.paper.pay(`drawer ${by}`, "lost", lost, by);
    const seen = { lines: town.paper.money.length, signed: town.signed.length };
    if (waiting) waiting.counted = 0;
    town.openTills.delete(by);
    town.closings.push({
      id: fechamentoCaixa.id!,
      by,
      found: counted,
      counted,
      ...seen,
      difference: -lost - (forgetsSlips ? credit : 0) - (forgetsPix ? pix : 0),
      lost,
      takenByOthers,
      isAccepted: false,
    });
  },
});

export const acceptTill = step<{ by: Colleague; to: "bank" | "safe" | "" }>({
  weight: 10,
  draw: (choice, town) => ({
    by: choice.one(tills.filter((by) => town.waitingClosing(by))),
    to: choice.one(["", "bank", "safe"]),
  }),
  says: ({ by, to }) =>
    `Ana accepts the closing of ${by}. The money ${to ? `goes to the ${to}` : "stays in the drawer"}.`,
  take: async ({ by, to }, town) => {
    const closing = town.waitingClosing(by)!;
    await town.call("Ana", "POST", "/fechamento-caixa/aceita", {
      id: closing.id,
      realizarSangria: Boolean(to),
      lancaFalta: true,
      caixaDestinoId: to,
    });
    closing.isAccepted = true;
    // What was paid out since is no longer there.
    if (to) town.paper.pay(`drawer ${by}`, to, Math.min(closing.counted, drawer(town, by)), "Ana");
  },
});

/** In the books all of a closing goes to the safe, but its change stays in the drawer, and the next day begins with it. */
export const keepChange = step<{ by: Colleague; change: number }>({
  weight: 3,
  draw: (choice, town) => {
    const by = choice.one(
      tills.filter((name) => isUntouched(town, name) && town.waitingClosing(name)?.counted === drawer(town, name)),
    );
    return { by, change: choice.number(1, Math.max(1, drawer(town, by))) };
  },
  says: ({ by, change }) =>
    `Ana accepts the closing of ${by}, and brings its money to the safe but for ${reais(change)}, with which ${by} opens her till.`,
  take: async ({ by, change }, town) => {
    const closing = town.waitingClosing(by)!;
    const found = drawer(town, by);
    if (found < change) throw new NotNow();
    await town.call("Ana", "POST", "/fechamento-caixa/aceita", {
      ...{ id: closing.id, realizarSangria: true, lancaFalta: true, caixaDestinoId: "safe" },
    });
    closing.isAccepted = true;
    await town.call(by, "POST", "/fechamento-caixa/abertura", { valor: change / 100 });
    town.openTills.add(by);
    town.paper.pay(`drawer ${by}`, "safe", found - change, "Ana");
  },
});

/** Somebody begins her day: she finds what lies there, and gets change from the safe. */
export const openTill = step<{ by: Colleague; change: number }>({
  weight: 4,
  draw: (choice, town) => {
    const inSafe = Math.max(0, town.paper.lies("safe"));
    return {
      by: choice.one(tills.filter((by) => isUntouched(town, by))),
      change: Math.min(inSafe, 1000 * choice.number(0, 5)),
    };
  },
  says: ({ by, change }, town) =>
    `${by} opens her till with ${reais(drawer(town, by))} that lie there${change ? `, and gets ${reais(change)} from the safe` : ""}.`,
  take: async ({ by, change }, town) => {
    await town.call(by, "POST", "/fechamento-caixa/abertura", { valor: drawer(town, by) / 100 });
    town.openTills.add(by);
    // What she goes on working with is not taken to the bank when her last closing is accepted.
    const waiting = town.lastWaiting(by);
    if (waiting) waiting.counted = Math.max(0, waiting.counted - drawer(town, by));
    if (!change) return;
    await town.call(by, "POST", "/fechamento-caixa/suprimento", { valor: change / 100, caixaId: "safe" });
    town.paper.pay("safe", `drawer ${by}`, change, by);
  },
});

/** The next shift works with the drawer of the one before: she says what lies there, as it was just counted. */
export const handOver = step<{ from: Colleague; by: Colleague }>({
  hasHappened: true,
  weight: 3,
  draw: (choice, town) => {
    const isCounted = (name: Colleague) =>
      isUntouched(town, name) && drawer(town, name) > 0 && town.waitingClosing(name)?.counted === drawer(town, name);
    const from = choice.one(tills.filter((name) => !town.openTills.has(name) && isCounted(name)));
    const isFree = (name: Colleague) => name !== from && !town.openTills.has(name) && !drawer(town, name);
    return { from, by: choice.one(tills.filter(isFree)) };
  },
  says: ({ from, by }, town) =>
    `${by} takes over the drawer of ${from}, and opens her till with the ${reais(drawer(town, from))} in it.`,
  take: async ({ from, by }, town) => {
    const there = drawer(town, from);
    await town.call(by, "POST", "/fechamento-caixa/abertura", { valor: there / 100 });
    town.openTills.add(by);
    town.waitingClosing(from)!.counted = 0;
    town.paper.pay(`drawer ${from}`, `drawer ${by}`, there, by);
  },
});

export const takeOut = step<{ by: Colleague; to: "safe" | "bank"; amount: number }>({
  weight: 3,
  draw: (choice, town) => {
    const by = choice.one(tills.filter((name) => drawer(town, name) >= 100));
    return { by, to: choice.one(["safe", "bank"]), amount: choice.number(1, Math.floor(drawer(town, by) / 100)) * 100 };
  },
  says: ({ by, to, amount }) => `${by} takes ${reais(amount)} out of her drawer and brings them to the ${to}.`,
  take: async ({ by, to, amount }, town) => {
    await town.call(by, "POST", "/fechamento-caixa/sangria", { valor: amount / 100, caixaId: to, motivo: "Sobra" });
    town.payOut(by, to, amount);
  },
});

/** She pays for ice out of her drawer. Ana says later what it was, or enters its bill. */
export const buyIce = step<{ by: Colleague; amount: number; hasBill: boolean }>({
  weight: 2,
  draw: (choice, town) => {
    const by = choice.one(tills.filter((name) => drawer(town, name) >= 100));
    const amount = choice.number(1, Math.min(20, Math.floor(drawer(town, by) / 100))) * 100;
    return { by, amount, hasBill: choice.one([true, false]) };
  },
  says: ({ by, amount, hasBill }) =>
    `${by} buys ice for ${reais(amount)} out of her drawer${hasBill ? ", and Ana enters the bill" : ""}.`,
  take: async ({ by, amount, hasBill }, town) => {
    const { movimentoCaixa } = await town.call<OperacaoCaixaResponseJson>(by, "POST", "/fechamento-caixa/sangria", {
      ...{ valor: amount / 100, motivo: "Gelo" },
    });
    town.payOut(by, "who sells ice", amount);
    const places = { planoContaId: ICE, centroCustoId: centres[0] };
    if (!hasBill) {
      await town.call("Ana", "POST", "/movimento-caixa/batch-update", { origemIds: [movimentoCaixa!.id], ...places });
      return;
    }
    const { contas } = await town.call<{ contas: ContasJson }>("Ana", "POST", "/contas", {
      contas: {
        tipo: "pag",
        descricao: "Gelo para o balcão",
        valor: amount / 100,
        vencimento: new Date().toISOString(),
        ...places,
      },
    });
    await town.call("Ana", "POST", "/contas/add-pagamento", {
      ...{ id: contas.id, tipo: "pag", pagamento: { formaPagamentoId: "cash", valor: amount / 100 } },
      withdrawnBefore: true,
    });
  },
});

/** The usual change lies there each morning, also after a part of it was spent. */
export const fillUpChange = step<{ by: Colleague; change: number; spent: number }>({
  weight: 2,
  draw: (choice, town) => {
    const { by, change } = keepChange.draw(choice, town);
    return { by, change, spent: 100 * choice.number(1, choice.one([Math.floor(change / 100)].filter(Boolean))) };
  },
  says: ({ by, change, spent }) =>
    `Ana accepts the closing of ${by}, who opens her till with ${reais(change)}, buys ice for ${reais(spent)} and closes it. Ana fills it up from the safe, and ${by} opens it with as much again.`,
  take: async ({ by, change, spent }, town) => {
    if (town.paper.lies("safe") + drawer(town, by) < change + spent) throw new NotNow();
    await keepChange.take({ by, change }, town);
    await buyIce.take({ by, amount: spent, hasBill: false }, town);
    await closeTill.take({ by }, town);
    await acceptTill.take({ by, to: "safe" }, town);
    await town.call(by, "POST", "/fechamento-caixa/abertura", { valor: change / 100 });
    town.openTills.add(by);
    town.paper.pay("safe", `drawer ${by}`, change, "Ana");
  },
});

/** Ana takes a round sum out of the safe to the wholesale market, enters what comes back, and then the paper note of what she has bought. */
export const fillVan = step<{ sum: number; spent: number }>({
  hasHappened: true,
  weight: 2,
  draw: (choice, town) => {
    const sum =
      1000 * choice.number(1, choice.one([Math.floor(town.paper.lies("safe") / 1000)].filter((most) => most > 0)));
    return { sum, spent: choice.number(sum / 2, sum) };
  },
  says: ({ sum, spent }) =>
    `Ana takes ${reais(sum)} out of the safe to the wholesale market, spends ${reais(spent)}, and enters the paper note in the evening.`,
  take: async ({ sum, spent }, town) => {
    const type = (operacao: string, cents: number) =>
      town.call("Ana", "POST", "/movimento-caixa", {
        movimentoCaixa: { caixa: "safe", descricao: "Atacado", valor: cents / 100, operacao },
      });
    await type("d", sum);
    if (sum > spent) await type("c", sum - spent);
    const valor = spent / 100;
    const { contas } = await town.call<{ contas: ContasJson }>("Ana", "POST", "/contas", {
      contas: { tipo: "pag", descricao: "Verduras do atacado", valor, vencimento: new Date().toISOString() },
    });
    await town.call("Ana", "POST", "/contas/add-pagamento", {
      ...{ id: contas.id, tipo: "pag", pagamento: { formaPagamentoId: "cash", caixaId: "safe", valor } },
      withdrawnBefore: true,
    });
    town.paper.pay("safe", "greengrocer", spent, "Ana");
  },
});

export const transfer = step<{ from: "safe" | "bank"; to: "safe" | "bank"; amount: number }>({
  weight: 2,
  draw: (choice, town) => {
    const from = choice.one((["safe", "bank"] as const).filter((place) => town.paper.lies(place) >= 100));
    const amount = choice.number(1, Math.floor(town.paper.lies(from) / 100)) * 100;
    return { from, to: from === "safe" ? "bank" : "safe", amount };
  },
  says: ({ from, to, amount }) => `Ana brings ${reais(amount)} from the ${from} to the ${to}.`,
  take: async ({ from, to, amount }, town) => {
    await town.call("Ana", "POST", "/movimento-caixa/transferencia", {
      caixaOrigemId: from,
      caixaDestinoId: to,
      tipoPagamento: "DINHEIRO",
      valor: amount / 100,
    });
    town.paper.pay(from, to, amount, "Ana");
  },
});

/** Somebody pays a bill in cash: from her own drawer, or from the only one that has as much. */
export const payBill = step<{ by: Colleague; from: Colleague; cents: number }>({
  weight: 2,
  draw: (choice, town) => {
    const [by, cents] = [choice.one(tills), choice.number(1, 60) * 100];
    const able = tills.filter((name) => drawer(town, name) >= cents);
    return { by, cents, from: choice.one(able.includes(by) ? [by] : able.length === 1 ? able : []) };
  },
  says: ({ by, from, cents }) => `${by} pays ${reais(cents)} for vegetables out of the drawer of ${from}.`,
  take: async ({ by, from, cents }, town) => {
    const { turno } = await town.call<SituacaoCaixaResponseJson>(by, "POST", "/fechamento-caixa/situacao");
    if (by !== from && turno) return town.tell("She has a till of her own, and pays out of no other.");
    await town.call(by, "POST", "/movimento-caixa", {
      movimentoCaixa: { descricao: "Verduras", valor: cents / 100, operacao: "d" },
    });
    town.payOut(from, "greengrocer", cents, undefined, by);
  },
});

/** Ana accepts the last closing, and reads the bank's statement if it has anything new. She agrees to what that is taken for. */
async function settle(town: Town, by: Colleague): Promise<void> {
  while (town.waitingClosing(by)) await acceptTill.take({ by, to: "" }, town);
  if (untold(town).length) await readStatement.take({}, town);
  const waiting = () => town.list<ExtratoLancamentoJson>("/conciliacao/list", { situacao: "PENDENTE" });
  // One answer may settle several lines.
  for (let [next] = await waiting(); next; [next] = await waiting()) await launchLine(town, next.descricao ?? "");
}

/** Her count lacks all that came by Pix, and Ana accepts that it is missing. The bank's statement has it. */
export const forgetPix = step<{ by: Colleague }>({
  hasHappened: true,
  weight: 2,
  draw: (choice, town) => ({ by: choice.one(tills.filter((by) => town.openTills.has(by) && slips(town, by).pix > 0)) }),
  says: ({ by }, town) =>
    `${by} closes her till, and forgets ${reais(slips(town, by).pix)} by Pix. Ana accepts that, and reads the bank's statement.`,
  take: async ({ by }, town) => {
    await closeTill.take({ by, forgetsPix: true }, town);
    await settle(town, by);
  },
});

/** How a payment was typed, and how it was paid. */
const MISTYPED = [
  ["cash", "pix"],
  ["card", "pix"],
  ["pix", "cash"],
] as const;

/** Somebody pays in another way than she types. Her count tells it, Ana accepts that, and the bank's statement agrees. */
export const typeOtherWay = step<{ by: Colleague; place: number }>({
  hasHappened: true,
  weight: 2,
  draw: (choice) => ({ by: choice.one(["Bruna", "Lia"]), place: choice.number(0, MISTYPED.length - 1) }),
  says: ({ by, place }) =>
    `${by} types 90.17 as paid by ${MISTYPED[place]![0]}, though it was ${MISTYPED[place]![1]}. She closes her till, and Ana accepts what she has counted.`,
  take: async ({ by, place }, town) => {
    const [typed, paid] = MISTYPED[place]!;
    const servicos = [{ servicoId: "session", quantidade: 1, valorUnitario: 90.17 }];
    const { pedido } = await town.call<{ pedido: PedidoJson }>("Ana", "POST", "/pedidos", {
      pedido: { tipo: "ped", servicos },
    });
    const payments = [{ id: `typed${town.paper.money.length}`, formaPagamentoId: typed, valorPago: 90.17 }];
    await town.call(by, "POST", `/pedidos/${pedido.id}/payments`, { payments });
    town.paper.pay("somebody", placeOf(paid, by), 9017, by);
    await closeTill.take({ by }, town);
    await settle(town, by);
  },
});

/** Somebody pays a bill out of her drawer and tells nobody. Her count lacks it and some coins, and Ana enters it the day after. */
export const payUntold = step<{ by: Colleague; amount: number; lost: number }>({
  hasHappened: true,
  weight: 2,
  draw: (choice, town) => {
    const tomorrow = new Date(Date.now() + DAY);
    const isOfMonth = tomorrow.getMonth() === new Date().getMonth();
    const by = choice.one(
      isOfMonth
        ? (["Bruna", "Lia"] as const).filter((name) => town.openTills.has(name) && drawer(town, name) > 4000)
        : [],
    );
    return { by, amount: 100 * choice.number(20, 38), lost: choice.one([0, 130]) };
  },
  says: ({ by, amount, lost }) =>
    `${by} pays ${reais(amount)} for vegetables and tells nobody${lost ? `, and ${reais(lost)} are lost` : ""}. Ana accepts her closing, and enters the bill the day after.`,
  take: async ({ by, amount, lost }, town) => {
    const then = new Date().toISOString();
    await closeTill.take({ by, lost: amount + lost }, town);
    while (town.waitingClosing(by)) await acceptTill.take({ by, to: "safe" }, town);
    const midnight = new Date(Date.now() + DAY).setHours(0, 5, 0, 0);
    await town.waitUntil(midnight);
    await town.waitUntil(midnight + DAY / 3);
    const { contas } = await town.call<{ contas: ContasJson }>("Ana", "POST", "/contas", {
      contas: { tipo: "pag", descricao: "Verduras", valor: amount / 100, vencimento: then },
    });
    await town.call("Ana", "POST", "/contas/add-pagamento", {
      ...{ id: contas.id, tipo: "pag", withdrawnBefore: false },
      pagamento: { formaPagamentoId: "cash", valor: amount / 100, dataHora: then },
    });
    town.paper.pay("lost", "greengrocer", amount, by);
  },
});

/** Ana sends a closing back, and she counts once more. */
export const countTillAgain = step<{ by: Colleague; lost: number }>({
  hasHappened: true,
  weight: 3,
  draw: (choice, town) => {
    const isLast = (by: Colleague) =>
      isUntouched(town, by) &&
      !town.openTills.has(by) &&
      town.closings.filter((one) => one.by === by && !one.isAccepted).length === 1;
    const by = choice.one(
      tills.filter((name) => town.closings.findLast((one) => one.by === name)?.isAccepted === false && isLast(name)),
    );
    return { by, lost: Math.min(drawer(town, by), choice.one([0, 300])) };
  },
  says: ({ by, lost }) =>
    `Ana rejects the closing of ${by}, who counts again${lost ? `: ${reais(lost)} are missing` : ""}.`,
  take: async ({ by, lost }, town) => {
    const closing = town.waitingClosing(by)!;
    await town.call("Ana", "POST", "/fechamento-caixa/rejeita", { id: closing.id, motivo: "Conte de novo" });
    town.closings.splice(town.closings.indexOf(closing), 1);
    town.paper.pay("lost", `drawer ${by}`, closing.lost, by);
    await closeTill.take({ by, lost }, town);
  },
});
