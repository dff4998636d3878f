import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { dayOf } from "../../src/core/money/days.ts";
import { reais } from "./paper.ts";
import { HOLDER, importLines, launchLine, matchLines, owedByAcquirer } from "./bank.ts";
import { isHisOwn, openTitles, saleText, statement, UNSAID, untold } from "./sales.ts";
import { NotNow, step } from "./story.ts";
import type { Payment, Town } from "./town.ts";

/** Ana reads the bank's statement, and agrees to all that the system finds for its lines. */
export const readStatement = step<object>({
  weight: 2,
  draw: (choice, town) => {
    choice.one(untold(town));
    return {};
  },
  says: (_, town) =>
    `Ana reads the bank's statement: ${untold(town)
      .map(({ text, cents }) => `${text} ${reais(cents)}`)
      .join(", ")}.`,
  take: async (_, town) => {
    const lines = statement(town);
    town.toldByBank = town.paper.money.length;
    await importLines(town, lines);
    await matchLines(town);
  },
});

/** The bank takes its fee, or pays interest: nobody knew of that before its statement. */
export const bookBankLine = step<{ cents: number }>({
  hasHappened: true,
  weight: 3,
  draw: (choice, town) => ({
    cents: choice.one([-1290, 37, 1001].filter((cents) => town.paper.lies("bank") + cents > 0)),
  }),
  says: ({ cents }) => `The bank's statement names ${reais(cents)} that nobody knew of, and Ana books them.`,
  take: async ({ cents }, town) => {
    if (untold(town).length) await readStatement.take({}, town);
    const text = `LINHA ${town.paper.money.length}`;
    await importLines(town, [{ day: dayOf(new Date()), text, cents }]);
    await launchLine(town, text, { descricao: "Tarifa ou rendimento", mesmoDinheiro: "NAO" });
    if (cents > 0) town.paper.pay("bank's own", "bank", cents, "office");
    else town.paper.pay("bank", "bank's own", -cents, "office");
    town.toldByBank = town.paper.money.length;
  },
});

/** Somebody carries cash to the bank or back, and writes nothing of it: Ana agrees when the statement's line asks whether it is the safe's. */
export const carryCash = step<{ cents: number }>({
  hasHappened: true,
  weight: 2,
  draw: (choice, town) => {
    const from = choice.one((["safe", "bank"] as const).filter((place) => town.paper.lies(place) >= 103));
    // Nobody else pays just as much.
    const cents = choice.number(1, Math.floor((town.paper.lies(from) - 3) / 100)) * 100 + 3;
    return { cents: from === "safe" ? cents : -cents };
  },
  says: ({ cents }) =>
    `${reais(Math.abs(cents))} are carried from the ${cents > 0 ? "safe to the bank" : "bank to the safe"}, as only its statement tells.`,
  take: async ({ cents }, town) => {
    if (untold(town).length) await readStatement.take({}, town);
    const text = `${cents > 0 ? "DEPOSITO" : "SAQUE"} ${town.paper.money.length}`;
    await importLines(town, [{ day: dayOf(new Date()), text, cents }]);
    await launchLine(town, text);
    if (cents > 0) town.paper.pay("safe", "bank", cents, UNSAID);
    else town.paper.pay("bank", "safe", -cents, UNSAID);
    town.toldByBank = town.paper.money.length;
  },
});

/** Ana buys for the office with the company's card. When the bank takes its bill, she agrees that it pays what she has bought. */
export const payOwnCard = step<{ cents: number }>({
  hasHappened: true,
  weight: 1,
  draw: (choice, town) => ({ cents: choice.one([4703, 12_107].filter((cents) => town.paper.lies("bank") >= cents)) }),
  says: ({ cents }) => `Ana buys for ${reais(cents)} with the company's card, whose bill the bank takes.`,
  take: async ({ cents }, town) => {
    if (untold(town).length) await readStatement.take({}, town);
    const bought = { descricao: "Material de escritório", tipoPagamento: "CARTAO CREDITO", operacao: "d" };
    await town.call("Ana", "POST", "/movimento-caixa", {
      movimentoCaixa: { ...bought, caixa: "card", valor: -cents / 100 },
    });
    const text = `PAGTO FATURA CARTAO ${town.paper.money.length}`;
    await importLines(town, [{ day: dayOf(new Date()), text, cents: -cents }]);
    await launchLine(town, text);
    town.paper.pay("bank", "bank's own", cents, "office");
    town.toldByBank = town.paper.money.length;
  },
});

/** Somebody leaves a deposit for an order, cancels it, and gets a part back. Ana may enter what is kept before she reads the statement. */
export const keepDeposit = step<{ isTyped: boolean }>({
  hasHappened: true,
  weight: 1,
  draw: (choice) => ({ isTyped: choice.one([false, true]) }),
  says: ({ isTyped }) =>
    `Zuleica cancels an order, and 40.00 of her deposit of 90.17 are kept${isTyped ? ", as Ana enters" : ""}.`,
  take: async ({ isTyped }, town) => {
    if (untold(town).length) await readStatement.take({}, town);
    const servicos = [{ servicoId: "session", quantidade: 1, valorUnitario: 150 }];
    const { pedido } = await town.call<{ pedido: PedidoJson }>("Ana", "POST", "/pedidos", {
      pedido: { tipo: "ped", pessoa: { nome: "Zuleica Prado" }, servicos },
    });
    const payments = [{ id: `deposit${town.paper.money.length}`, formaPagamentoId: "pix", valorPago: 90.17 }];
    await town.call("Ana", "POST", `/pedidos/${pedido.id}/payments`, { payments });
    await town.call("Ana", "POST", `/pedidos/${pedido.id}/cancel`, { reason: "Cliente desistiu" });
    const kept = { caixa: "bank", valor: 40, tipoPagamento: "PIX", descricao: "Sinal retido" };
    if (isTyped) await town.call("Ana", "POST", "/movimento-caixa", { movimentoCaixa: kept });
    const day = dayOf(new Date());
    const text = `ZULEICA PRADO ${town.paper.money.length}`;
    await importLines(town, [
      { day, text: `PIX RECEBIDO ${text}`, cents: 9017 },
      // An instalment of 50.00 could be meant as well.
      { day, text: `PIX ENVIADO ${text}`, cents: -5017 },
    ]);
    await launchLine(town, `PIX ENVIADO ${text}`, { descricao: "Sinal" });
    town.paper.pay("bank's own", "bank", 4000, "office");
    town.toldByBank = town.paper.money.length;
  },
});

const titlesOfCards = async (town: Town) =>
  (await openTitles(town, { tipo: "rec" })).filter((title) => !isHisOwn(title));

/** All that it owes at once, ahead of time, or 1.00 less. */
export const acquirerPays = step<{ isLess: boolean }>({
  hasHappened: true,
  weight: 2,
  draw: (choice, town) => {
    choice.one([owedByAcquirer(town)].filter((owed) => owed > 100));
    return { isLess: choice.one([false, true]) };
  },
  says: ({ isLess }, town) =>
    `The acquirer pays ${reais(owedByAcquirer(town))}${isLess ? " less 1.00" : ""}, and Ana enters it.`,
  take: async ({ isLess }, town) => {
    const owed = owedByAcquirer(town) - (isLess ? 100 : 0);
    const titles = await titlesOfCards(town);
    const largest = Math.max(...titles.map(({ divida = 0 }) => divida));
    const short = titles.findIndex(({ divida }) => isLess && divida === largest);
    for (const [place, { id, divida = 0 }] of titles.entries())
      await town.call("Ana", "POST", "/contas/add-pagamento", {
        ...{ id, tipo: "rec", pagamento: { formaPagamentoId: "pix", valor: place === short ? divida - 1 : divida } },
      });
    town.paper.pay("acquirer", "bank", owed, "office");
  },
});

/** All that it owes comes in one line of the statement, and it may round its fees otherwise. Ana agrees that these are her sales. */
export const acquirerSends = step<{ more: number }>({
  hasHappened: true,
  weight: 2,
  draw: (choice, town) => {
    choice.one([owedByAcquirer(town)].filter((owed) => owed > 100));
    return { more: choice.one([0, 1, -1]) };
  },
  says: ({ more }, town) => `The bank's statement tells ${reais(owedByAcquirer(town) + more)} for sales by card.`,
  take: async ({ more }, town) => {
    if (untold(town).length) await readStatement.take({}, town);
    const cents = owedByAcquirer(town) + more;
    const text = `VENDAS CARTAO ${town.paper.money.length}`;
    await importLines(town, [{ day: dayOf(new Date()), text, cents }]);
    await launchLine(town, text);
    if (more > 0) town.paper.pay("bank's own", "acquirer", more, UNSAID);
    if (more < 0) town.paper.pay("acquirer", "bank's own", -more, UNSAID);
    town.paper.pay("acquirer", "bank", cents, UNSAID);
    town.toldByBank = town.paper.money.length;
  },
});

/** The holder says that he has bought nothing: the acquirer keeps the money. */
export const disputeCard = step<{ payment: Payment }>({
  hasHappened: true,
  weight: 1,
  draw: (choice, town) => ({ payment: choice.one([...town.payments].filter(({ way }) => way === "card")) }),
  says: ({ payment: { sale, cents } }, town) =>
    `The holder of the card disputes ${reais(cents)} of ${saleText(town, sale)}, and the acquirer keeps them.`,
  take: async ({ payment }, town) => {
    const { id, sale, cents } = payment;
    const [title] = await openTitles(town, { tipo: "rec", origemId: `${id}-1` });
    // Of what was paid in part, it takes the money back from the next payment instead.
    if (!title || title.totalPago) throw new NotNow();
    await town.call("Ana", "POST", "/contas/cancelar", { id: title.id, motivo: "Contestada pelo portador" });
    town.payments.delete(payment);
    town.paper.pay("acquirer", HOLDER, cents, "office", sale);
  },
});

const WAGES = [411, 427, 503];

/** Ana enters all wages as one bill, and the bank sends everybody his own. She may have marked the bill as paid before she reads the statement. */
export const payWages = step<{ isPaid: boolean }>({
  hasHappened: true,
  weight: 1,
  draw: (choice, town) => ({
    isPaid: choice.one(town.paper.lies("bank") >= 1341 ? [false, true] : []),
  }),
  says: ({ isPaid }) =>
    `Ana enters R$ 13.41 of wages as one bill${isPaid ? ", marks it as paid" : ""}, and the bank has a line for each of three people.`,
  take: async ({ isPaid }, town) => {
    if (untold(town).length) await readStatement.take({}, town);
    const day = dayOf(new Date());
    const bill = { tipo: "pag", descricao: "Salários", valor: 13.41, vencimento: `${day}T03:00:00Z` };
    const { contas } = await town.call<{ contas: ContasJson }>("Ana", "POST", "/contas", { contas: bill });
    if (isPaid)
      await town.call("Ana", "POST", "/contas/add-pagamento", {
        ...{ id: contas.id, tipo: "pag", pagamento: { valor: 13.41, caixaId: "bank", formaPagamentoId: "pix" } },
      });
    const text = `SALARIO ${town.paper.money.length}`;
    await importLines(
      town,
      WAGES.map((cents, place) => ({ day, text: `${text} ${"XYZ"[place]}`, cents: -cents })),
    );
    await launchLine(town, `${text} X`, { descricao: text });
    town.paper.pay("bank", "bank's own", 1341, "office");
    town.toldByBank = town.paper.money.length;
  },
});

/** Ana enters the energy as she expects it, and agrees that what the bank takes pays it, be it more or less. */
export const payEnergy = step<{ cents: number }>({
  hasHappened: true,
  weight: 1,
  draw: (choice, town) => ({ cents: choice.one([2317, 2703].filter((cents) => town.paper.lies("bank") >= cents)) }),
  says: ({ cents }) => `Ana enters R$ 25.00 for energy, and the bank takes ${reais(cents)}.`,
  take: async ({ cents }, town) => {
    if (untold(town).length) await readStatement.take({}, town);
    const day = dayOf(new Date());
    const bill = { tipo: "pag", descricao: "Energia", valor: 25, vencimento: `${day}T03:00:00Z` };
    const { contas } = await town.call<{ contas: ContasJson }>("Ana", "POST", "/contas", { contas: bill });
    const text = `DEB AUT ENERGIA ${town.paper.money.length}`;
    await importLines(town, [{ day, text, cents: -cents }]);
    await launchLine(town, text);
    const [open] = await openTitles(town, { tipo: "pag", id: contas.id! });
    if (open) throw new Error("The energy is still owed, though the bank has taken it.");
    town.paper.pay("bank", "bank's own", cents, "office");
    town.toldByBank = town.paper.money.length;
  },
});
