/** The same thing, done in two ways: all at once or one by one, at the till or in the office, first this or first that. */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { dayOf } from "../../src/core/money/days.ts";
import { newId } from "../core/records.ts";
import { importLines, launchLine, matchLines } from "./bank.ts";
import { isHisOwn, linesText, openSales, openTitles, saleText, typedPrice } from "./sales.ts";
import { leadToSame } from "./seen.ts";
import { NotNow, step, type Choice } from "./story.ts";
import { customers, staff, type Customer, type Sale, type Town } from "./town.ts";
import { drawWish } from "./sales.ts";

/**
 * Both ways must work on the copy they are given, not on the town they were drawn from. What has
 * to be alike in both, such as ids of sales, prices or dates, is settled before, when the kind is
 * drawn.
 */
interface Same {
  says: string;
  one: (town: Town) => Promise<unknown>;
  other: (town: Town) => Promise<unknown>;
}
/**
 * Waits for each piece of work before the next begins, so that requests reach the company one by
 * one and in the order of the list.
 */
const inTurn = async <T>(list: readonly T[], work: (one: T) => Promise<unknown>) => {
  for (const one of list) await work(one);
};
const names = Object.keys(customers) as Customer[];
const titlesOf = async (town: Town, name: Customer): Promise<ContasJson[]> =>
  (await openTitles(town, { tipo: "rec", pessoaId: customers[name].id })).filter(isHisOwn);
/**
 * Above zero the customer owes something; with staff, further down, below zero means that the shop
 * owes them.
 */
const inDebt = (choice: Choice, town: Town) => choice.one(names.filter((name) => town.paper.owes(name) > 0));

const joint: ((choice: Choice, town: Town) => Same)[] = [
  (choice, town) => {
    const name = inDebt(choice, town);
    const way = choice.one(["pix", "cash"]);
    return {
      says: `${name} pays all open debts ${way === "pix" ? "by Pix" : "in cash"}: together, or one by one.`,
      one: async (copy) => {
        const ids = (await titlesOf(copy, name)).map(({ id }) => id);
        // A single title leaves nothing to join. Both ways then do nothing, and so still agree.
        if (ids.length < 2) return;
        await copy.call("Ana", "POST", "/contas/faturamento-conjunto", { ids, formaPagamentoId: way, tipo: "rec" });
      },
      other: async (copy) => {
        const open = await titlesOf(copy, name);
        if (open.length < 2) return;
        await inTurn(open, ({ id, divida }) =>
          copy.call("Ana", "POST", "/contas/add-pagamento", {
            ...{ id, tipo: "rec", pagamento: { formaPagamentoId: way, valor: divida } },
          }),
        );
      },
    };
  },
  (choice, town) => {
    // Only customers with at least two open sales, so that paying together differs from paying
    // singly.
    const name = choice.one(
      names.filter((one) => openSales(town).filter(({ customer }) => customer === one).length > 1),
    );
    const ids = openSales(town).flatMap(({ id, customer }) => (customer === name ? id : []));
    const formaPagamentoId = choice.one(["pix", "cash", "card", "credit"]);
    const owed = async (copy: Town, id: string) =>
      (await copy.call<{ pedido: PedidoJson }>("Ana", "GET", `/pedidos/${id}`)).pedido.divida ?? 0;
    const pay = (copy: Town, path: string, valorPago: number, more = {}) =>
      copy.call("Bruna", "POST", path, { ...more, payments: [{ id: newId(), formaPagamentoId, valorPago }] });
    return {
      says: `${name} pays ${ids.length} open sales (${formaPagamentoId}): together, or one by one.`,
      one: async (copy) => {
        let all = 0;
        // Added up in whole cents, as fractions would drift: 0.1 + 0.2 gives 0.30000000000000004,
        // but 10 + 20 gives 30, which is sent as 0.3.
        for (const id of ids) all += Math.round(100 * (await owed(copy, id)));
        if (all) await pay(copy, "/pedidos/payments", all / 100, { parentIds: ids });
      },
      other: (copy) =>
        inTurn(ids, async (id) => {
          // Asked right before paying; a sale that owes nothing gets no payment.
          const rest = await owed(copy, id);
          if (rest) await pay(copy, `/pedidos/${id}/payments`, rest);
        }),
    };
  },
  (choice, town) => {
    const name = inDebt(choice, town);
    // Reckoned once for both copies. If each way took its own time, the due dates would differ by
    // the moments between them.
    const vencimento = new Date(Date.now() + choice.number(1, 40) * 86_400_000).toISOString();
    return {
      says: `${name} gets another day for all debts: together, or one by one.`,
      one: async (copy) => {
        const ids = (await titlesOf(copy, name)).map(({ id }) => id);
        const request = { tipo: "rec", listContasRequest: { filter: { ids } }, alteracao: { vencimento } };
        if (ids.length) await copy.call("Ana", "POST", "/contas/alteracao-conjunta", request);
      },
      other: async (copy) =>
        inTurn(await titlesOf(copy, name), ({ id }) =>
          copy.call("Ana", "PUT", `/contas/${id}`, {
            id,
            contas: { vencimento },
            updateMask: { paths: ["vencimento"] },
          }),
        ),
    };
  },
  (choice, town) => {
    const seller = choice.one(["Bruna", "Lia"] as const);
    const sold = [...town.closed].filter((sale) => sale.seller === seller && !town.returns.has(sale));
    // With one sale both ways would send the very same request.
    if (sold.length < 2) throw new NotNow();
    // Each group is one request: [[a, b, c]] sends one, [[a], [b], [c]] sends three. Both ways set
    // the rate first, so that only the grouping differs.
    const recalculate = async (copy: Town, groups: string[][]) => {
      await copy.call("Ana", "PUT", "/pessoas", {
        ...{ id: staff[seller].id, person: { vendedor: { comissao: 4 } } },
        updateMask: { paths: ["vendedor.comissao"] },
      });
      await inTurn(groups, (ids) =>
        copy.call("Ana", "POST", "/pedidos/recalcular-comissao", { ids, incluirFechados: true }),
      );
    };
    const ids = sold.map(({ id }) => id);
    return {
      says: `Ana has all commissions of ${seller} calculated anew: together, or one by one.`,
      one: (copy) => recalculate(copy, [ids]),
      other: (copy) =>
        recalculate(
          copy,
          ids.map((id) => [id]),
        ),
    };
  },
];

/** What is left of a sale is paid by Pix. */
async function payRest(town: Town, id: string): Promise<void> {
  // The debt is read afresh, so whatever was paid or added before is taken into account. If
  // nothing is owed, no payment is made.
  const { pedido } = await town.call<{ pedido: PedidoJson }>("Ana", "GET", `/pedidos/${id}`);
  if (pedido.divida)
    await town.call("Ana", "POST", `/pedidos/${id}/payments`, {
      payments: [{ formaPagamentoId: "pix", valorPago: pedido.divida }],
    });
}
const issue = (town: Town, { id }: Sale) => town.call("Ana", "POST", "/pedidos/gera-nf", { ids: [id], tipo: "nfe" });
/**
 * Sales that have a note already are left out, because one of the laws below issues it.
 */
const unpaid = (choice: Choice, town: Town) =>
  choice.one(openSales(town).filter((sale) => sale.customer !== "stranger" && !town.notes.has(sale)));

const another: ((choice: Choice, town: Town) => Same)[] = [
  (choice, town) => {
    const { by, lines } = drawWish(choice, town);
    // Made once, so that both copies get the same ids and prices for the lines.
    const products = lines.map((line) => ({
      ...{ id: newId(), produtoId: line.product, quantidade: line.quantity },
      ...typedPrice(town, line),
    }));
    // The parameter hides the outer town: callers pass the copy. An empty list begins a sale
    // without lines, to which they are added afterwards.
    const begin = async (town: Town, produtos: object[]) =>
      (await town.call<{ pedido: PedidoJson }>(by, "POST", "/pedidos", { pedido: { tipo: "ped", produtos } })).pedido
        .id!;
    return {
      says: `${by} enters ${linesText(lines)} at once, or line by line, and it is paid.`,
      one: async (copy) => payRest(copy, await begin(copy, products)),
      other: async (copy) => {
        const id = await begin(copy, []);
        await inTurn(products, (product) =>
          copy.call(by, "POST", `/pedidos/${id}/produtos`, { productId: product.id, product }),
        );
        await payRest(copy, id);
      },
    };
  },
  (choice, town) => {
    const sale = unpaid(choice, town);
    // [1, 2] makes one request with two payments; the other way makes two requests with one
    // payment each.
    const pay = (copy: Town, valores: number[]) =>
      copy.call("Ana", "POST", `/pedidos/${sale.id}/payments`, {
        payments: valores.map((valorPago) => ({ id: newId(), formaPagamentoId: "pix", valorPago })),
      });
    return {
      says: `${sale.customer} pays 1.00 and 2.00 of ${saleText(town, sale)} together, or one after the other.`,
      one: (copy) => pay(copy, [1, 2]),
      other: async (copy) => {
        await pay(copy, [1]);
        await pay(copy, [2]);
      },
    };
  },
  (choice, town) => {
    const sale = unpaid(choice, town);
    return {
      says: `${saleText(town, sale)} gets its note first and is paid then, or the other way round.`,
      one: async (copy) => {
        await issue(copy, sale);
        await payRest(copy, sale.id);
      },
      other: async (copy) => {
        await payRest(copy, sale.id);
        await issue(copy, sale);
        // What the note adds is asked for afterwards.
        const added = await openTitles(copy, { tipo: "rec", origemId: sale.id });
        await inTurn(added, ({ id, divida }) =>
          copy.call("Ana", "POST", "/contas/add-pagamento", {
            ...{ id, tipo: "rec", pagamento: { formaPagamentoId: "pix", valor: divida } },
          }),
        );
      },
    };
  },
];

/** Money that comes or goes by the bank's file, which Ana reads at once. */
const readLine = async (copy: Town, text: string, cents: number) =>
  importLines(copy, [{ day: dayOf(new Date()), text, cents }]);

another.push(
  (choice, town) => {
    const name = choice.one((["Bruna", "Lia"] as const).filter((one) => town.paper.owes(one) < 0));
    const text = `PIX ENVIADO ${name}`;
    const open = (copy: Town) => openTitles(copy, { tipo: "pag", pessoaId: staff[name].id });
    // In whole cents: titles of 12.50 and 7.30 give 1980, which goes into the bank's line as -1980
    // because the money leaves.
    const sumOf = (titles: readonly ContasJson[]) =>
      titles.reduce((sum, { divida = 0 }) => sum + Math.round(100 * divida), 0);
    return {
      says: `${name} gets her commissions in one Pix. Each is entered, and found in the bank's file; or nobody enters them before.`,
      one: async (copy) => {
        // The titles are kept from before the payments, since the sum for the bank's line is taken
        // from what was open then.
        const titles = await open(copy);
        await inTurn(titles, ({ id, divida }) =>
          copy.call("Ana", "POST", "/contas/add-pagamento", {
            ...{ id, tipo: "pag", pagamento: { formaPagamentoId: "pix", valor: divida } },
          }),
        );
        await readLine(copy, text, -sumOf(titles));
        await matchLines(copy);
      },
      other: async (copy) => {
        // Here no payment is entered; the bank's line comes first and is launched by the same text
        // it was written with.
        await readLine(copy, text, -sumOf(await open(copy)));
        await launchLine(copy, text);
      },
    };
  },
  (choice, town) => {
    const sale = unpaid(choice, town);
    // Of two alike the older one is paid, and another one that owes just as much may have been meant.
    const owes = (one: Sale) => town.paper.owes(sale.customer, one);
    const others = town.sales.filter((one) => one !== sale && one.customer === sale.customer);
    // Only a guard, whose pick is dropped. The list is empty if the customer has another open
    // sale, or another one owing the same amount, so that the money can belong to this sale alone.
    choice.one(others.some((one) => openSales(town).includes(one) || owes(one) === owes(sale)) ? [] : [sale]);
    const text = `PIX RECEBIDO ${sale.customer}`;
    const owed = async (copy: Town) =>
      Math.round(
        100 * ((await copy.call<{ pedido: PedidoJson }>("Ana", "GET", `/pedidos/${sale.id}`)).pedido.divida ?? 0),
      );
    return {
      says: `${sale.customer} pays ${saleText(town, sale)} by Pix. It is entered, and found in the bank's file; or nobody enters it before.`,
      one: async (copy) => {
        // Read before the payment, because afterwards the sale no longer shows what was owed.
        const amount = await owed(copy);
        await payRest(copy, sale.id);
        await readLine(copy, text, amount);
        await matchLines(copy);
      },
      other: async (copy) => {
        await readLine(copy, text, await owed(copy));
        await launchLine(copy, text);
      },
    };
  },
  (choice, town) => {
    const sale = unpaid(choice, town);
    // Pays the whole debt in the given way and returns the origin by which the titles of that
    // payment are found, the payment's id with -1 behind it. Paying by Pix at once has no use for
    // it. If nothing was owed, no payment carries that id.
    const on = async (copy: Town, formaPagamentoId: string) => {
      const { pedido } = await copy.call<{ pedido: PedidoJson }>("Ana", "GET", `/pedidos/${sale.id}`);
      const payments = [{ id: newId(), formaPagamentoId, valorPago: pedido.divida }];
      if (pedido.divida) await copy.call("Ana", "POST", `/pedidos/${sale.id}/payments`, { payments });
      return `${payments[0]!.id}-1`;
    };
    return {
      says: `${sale.customer} pays ${saleText(town, sale)} by Pix at once, or gets credit and pays then.`,
      one: (copy) => on(copy, "pix"),
      other: async (copy) => {
        const origemId = await on(copy, "credit");
        // The credit has left titles of its own, so these are paid here and not the sale.
        await inTurn(await openTitles(copy, { tipo: "rec", origemId }), ({ id, divida }) =>
          copy.call("Ana", "POST", "/contas/add-pagamento", {
            ...{ id, tipo: "rec", pagamento: { formaPagamentoId: "pix", valor: divida } },
          }),
        );
      },
    };
  },
);

/**
 * Makes one step out of a whole list, so the weight belongs to all its kinds together and a
 * further kind does not raise it.
 */
const law = (kinds: typeof joint, weight: number) =>
  step<Same>({
    hasHappened: true,
    weight,
    draw: (choice, town) => {
      // Checked before anything is drawn, so a silent town gets no law at all.
      if (town.isSilent) throw new NotNow();
      // Two choices follow each other: first the kind, then what that kind draws for itself, which
      // may throw NotNow as well.
      return choice.one(kinds)(choice, town);
    },
    says: ({ says }) => `In two copies of the company: ${says}`,
    take: ({ one, other }, town) => leadToSame(town, one, other),
  });

export const doJointly = law(joint, 4);
/**
 * The list was filled in two places above, and the kinds that need the bank's helpers are among
 * those pushed later.
 */
export const doOtherwise = law(another, 4);
