/** Whatever people do with goods, and in whatever order: each piece is in one place, and on one note. */
import { afterAll, beforeAll, expect, it } from "vitest";
import { DevolucaoSchema } from "#schema/devolucao/devolucao_pb.js";
import { NfeSchema, type NfeJson } from "#schema/nfe/nfe_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { ShipmentSchema } from "#schema/shipment/shipment_pb.js";
import { sum } from "../../../src/core/money/money.ts";
import { outcome } from "../../core/testCompanies.ts";
import { whereabouts } from "../stock/shared/whereabouts.ts";
import * as shop from "./testGoods.ts";
import { ana, ask, order } from "./testGoods.ts";

// The shop opens once for both runs, and nothing here empties it in between. So a run keeps its
// own lists of products, sales and trucks, while notes are read from the whole shop, those of the
// first run included.
beforeAll(shop.openShop);
afterAll(shop.closeShop);

const STEPS = 200;
/**
 * The stock with which each of the run's two products starts, and from which the balance below is
 * reckoned. Four of the largest sales, 6 + 4 pieces each, would take it all.
 */
const BOUGHT = 40;
/** Frequent steps, on which others depend. */
const OFTEN = [
  "sell",
  "load",
  "load",
  "leave",
  "pay",
  "deliver",
  "merge",
  "issue",
  "replace",
  "copyNote",
  "returnNote",
  "giveBack",
];

/**
 * The loop knows this text again in the answer and draws another step instead. It must therefore
 * stay unlike any real refusal, or that refusal would go unchecked.
 */
const NOTHING = "There is nothing for this step.";

/** Random numbers from a seed, the same in each run. */
function dice(seed: number) {
  let state = seed;
  const roll = () => {
    state = (state + 0x6d2b79f5) | 0;
    let next = Math.imul(state ^ (state >>> 15), 1 | state);
    next = (next + Math.imul(next ^ (next >>> 7), 61 | next)) ^ next;
    // The shift by 0 makes the number unsigned, and the division brings it to at least 0 and below
    // 1. Since 1 is never reached, "upTo" stays within its limit and "one" within its list.
    return ((next ^ (next >>> 14)) >>> 0) / 4_294_967_296;
  };
  // From 1 to "most", both included: with 6, a roll of 0.5 gives 1 + 3 = 4.
  const upTo = (most: number) => 1 + Math.floor(roll() * most);
  const one = <T>(list: readonly T[]): T => {
    if (!list.length) throw new Error(NOTHING);
    return list[Math.floor(roll() * list.length)]!;
  };
  return { upTo, one };
}

const isGone = ({ situacao = "" }: NfeJson) => ["CANCELADA", "INUTILIZADA", "DENEGADA"].includes(situacao);
/**
 * A pending note counts as sent, so a sale with one authorised and one pending note already has
 * two. A draft, DIGITADA, is neither sent nor gone.
 */
const isSent = ({ situacao = "" }: NfeJson) => situacao === "AUTORIZADA" || situacao === "PENDENTE";

/** Steps that went through, in any run. */
const done = new Set<string>();

it.each([
  [1, "item"],
  [2, "closing"],
] as const)(
  "each piece is in one place and on one note (%i, stock is taken with the %s)",
  async (seed, moment) => {
    shop.takeAt(moment);
    // The seed fixes the run only while the steps draw the same numbers in the same order. A new
    // step, or one more draw in an old one, changes all that follows.
    const { upTo, one } = dice(seed);
    const products = [shop.newProduct(BOUGHT), shop.newProduct(BOUGHT)];
    const sales: string[] = [];
    const trucks: string[] = [];
    // Notes that the "link" step writes without a sale. While they have none, they take stock by
    // themselves, and the balance counts them apart.
    const typed: string[] = [];
    const told: string[] = [];

    const allSales = () =>
      ana
        .records(PedidoSchema)
        .list({ limit: 0 })
        .filter(({ id }) => sales.includes(id!));
    /** The latest open sales, which the steps change; older ones are only checked. */
    const living = () =>
      sales
        .flatMap((id) => ana.records(PedidoSchema).find(id) ?? [])
        .filter(({ situacao }) => situacao === "PENDENTE" || situacao === "FECHADO")
        .slice(-4);
    // Each call draws anew, so a step that needs the same sale twice must keep the id.
    const sale = () => one(living()).id!;
    const allNotes = () => ana.records(NfeSchema).list({ limit: 0 });
    const notesOf = (id: string) => allNotes().filter(({ origens = [] }) => origens.includes(`pedido:${id}`));
    const allTrucks = () => trucks.map((id) => ana.records(ShipmentSchema).get(id));
    // Empty trucks are passed over unless asked for: only loading has a use for them.
    const truckIn = (states: unknown[], isEmptyToo = false) =>
      one(
        allTrucks().filter(
          ({ dispatchStatus, orders }) => states.includes(dispatchStatus) && (orders?.length || isEmptyToo),
        ),
      );
    // An index, counted from 0. Where the sale has no list of lines, the 1 stands in, as a missing
    // length would give NaN.
    const lineOf = (id: string) => upTo(order(id).produtos?.length || 1) - 1;
    // Sales that a step brings forth are checked from here on. If the step is refused, the await
    // throws and nothing is added.
    const made = async (id: Promise<string | undefined>) => {
      const found = await id;
      if (found) sales.push(found);
    };

    // Steps pick their target without asking whether the shop will allow it, since refusals are
    // tried too. They throw only when there is nothing to pick.
    const steps: Record<string, () => Promise<unknown>> = {
      // Both quantities are drawn, then one or two are kept: 5 and 3 with a last draw of 1 sell
      // one line of 5, with a 2 two lines of the same product.
      sell: () => made(shop.sell(one(products), ...[upTo(6), upTo(4)].slice(0, upTo(2)))),
      load: () => {
        const id = sale();
        return shop.load(truckIn([undefined, "CHECKED"], true).id!, id, upTo(6), lineOf(id));
      },
      leave: () => shop.leave(truckIn([undefined, "CHECKED"]).id!),
      // Completed trips are included, as what became of an order may also be recorded after the
      // trip.
      deliver: () => {
        const truck = truckIn(["IN_TRANSIT", "COMPLETED"]);
        return shop.deliver(truck.id!, one(truck.orders!).orderId!);
      },
      fail: () => {
        const truck = truckIn(["IN_TRANSIT", "COMPLETED"]);
        return shop.fail(truck.id!, one(truck.orders!).orderId!);
      },
      end: () => shop.end(truckIn(["IN_TRANSIT"]).id!),
      callOff: () =>
        ask("POST", `/shipments/${truckIn([undefined, "CHECKED", "IN_TRANSIT"]).id}/cancel`, { reason: "Pneu" }),
      giveBack: () => {
        const id = sale();
        return shop.giveBack(id, upTo(4), lineOf(id));
      },
      change: () => {
        const id = sale();
        return shop.change(id, upTo(8), lineOf(id));
      },
      merge: () => {
        // Both sales come from this one list by separate draws, so a sale may also be asked to
        // merge with itself.
        const open = living().filter(({ situacao, nfeId, nfceId }) => situacao === "PENDENTE" && !nfeId && !nfceId);
        return made(shop.merge(one(open).id!, one(open).id!).then(({ pedido }) => pedido.id));
      },
      copy: () => made(ask("POST", `/pedidos/${sale()}/clone`).then(({ pedido }) => pedido.id)),
      cancel: () => shop.cancel(sale()),
      remove: () => shop.remove(sale()),
      pay: () => shop.pay(sale()),
      payBack: () => {
        const id = sale();
        const payment = one((order(id).pagamentos ?? []).filter(({ situacao }) => situacao === "EFETIVADO"));
        return shop.takeBackPayment(id, payment.id!);
      },
      confirm: () => ask("POST", `/pedidos/${sale()}/confirma-recebimento`),
      note: () => shop.note(sale(), one(["nfe", "nfce"] as const), upTo(3) === 1),
      issue: () =>
        shop.issueDraft(one(allNotes().filter(({ tipo, situacao }) => tipo === "nfe" && situacao === "DIGITADA")).id!),
      cancelNote: () => {
        const note = one(allNotes().filter(isSent))!;
        return shop.cancelNote(note.id!, note.tipo);
      },
      // A coupon that already has its full note may be drawn again; the check for "replaced twice"
      // watches over that.
      replace: () =>
        shop.replace(one(allNotes().filter(({ tipo, situacao }) => tipo === "nfce" && situacao === "AUTORIZADA")).id!),
      returnNote: () => {
        const note = one(
          allNotes().filter(({ id, finalidadeEmissao }) => finalidadeEmissao !== "dev" && !typed.includes(id!)),
        )!;
        return shop.returnNote(note.id!, upTo(3), note.tipo);
      },
      copyNote: () => ask("POST", `/nfe/${one(allNotes().filter(({ reimpressao }) => reimpressao)).id}/duplicar`),
      link: async () => {
        const id = sale();
        const line = one(order(id).produtos!)!;
        const pessoa = { ...shop.rita, endCidadeCod: "3106200" };
        const produtos = [{ produtoId: line.produtoId, quantidade: upTo(line.quantidade as number) }];
        const { nfe } = await ask<{ nfe: NfeJson }>("POST", "/nfe", { nfe: { pessoa, produtos } });
        // Noted before it is issued, so that the balance knows of the note even if the rest of the
        // step is refused.
        typed.push(nfe.id!);
        await shop.issueDraft(nfe.id!);
        return shop.link(id, nfe.id!);
      },
    };

    // The free stock, the sales with their lines and the trucks with their loads, as one text, so
    // that two moments can be compared. Notes and payments are left out: a refused step may leave
    // traces there.
    const goods = () =>
      JSON.stringify([
        products.map(shop.free),
        allSales().map(({ situacao, produtos = [], dataHoraEntrega }) => [
          situacao,
          dataHoraEntrega,
          produtos.map(({ id, quantidade, stockDecreaseApplied }) => [id, quantidade, stockDecreaseApplied]),
        ]),
        allTrucks().map(({ dispatchStatus, orders = [] }) => [
          dispatchStatus === "CHECKED" ? "" : dispatchStatus,
          orders.map(({ deliveryStatus, items }) => [deliveryStatus, items]),
        ]),
      ]);

    // Faults are gathered and compared at the end, so that one failure shows all that is wrong at
    // that moment and not just the first thing.
    function check(): void {
      const faults: unknown[] = [];
      const all = allSales();
      const notes = allNotes();
      const returns = ana.records(DevolucaoSchema).list({ match: { situacao: "FINALIZADA" }, limit: 0 });
      const returnNotes = notes.filter(
        ({ finalidadeEmissao, situacao }) => finalidadeEmissao === "dev" && situacao === "AUTORIZADA",
      );
      for (const product of products) {
        const taken = sum(
          all.flatMap(({ produtos = [] }) =>
            produtos
              .filter((line) => line.produtoId === product && line.stockDecreaseApplied)
              .map(({ quantidade }) => quantidade),
          ),
        );
        const back = sum(
          [...returns, ...returnNotes].flatMap(({ produtos = [] }) =>
            produtos.filter(({ produtoId }) => produtoId === product).map(({ quantidade }) => quantidade),
          ),
        );
        // What is out of the house, line by line. With 5 delivered, 2 returned and 1 on the road
        // it is 1 + 3 = 4. Pieces returned before any delivery must not count below zero: 0
        // delivered and 2 returned give 0.
        const out = all.flatMap((sale) => {
          const of = whereabouts(ana, sale);
          return (sale.produtos ?? [])
            .filter((line) => line.produtoId === product)
            .map(({ id }) => {
              const { onRoad, delivered, returned } = of(id);
              return onRoad + Math.max(0, delivered - returned);
            });
        });
        // Only an upper limit, since goods that are sold but still in the house are not free
        // either. With 6 out, at most 34 may be free.
        if (shop.free(product) > BOUGHT - sum(out)) faults.push(["sold twice", shop.free(product), out]);
        const alone = sum(
          notes
            .filter((note) => typed.includes(note.id!) && !note.origens?.length && note.situacao === "AUTORIZADA")
            .flatMap(({ produtos = [] }) =>
              produtos.filter(({ produtoId }) => produtoId === product).map(({ quantidade }) => quantidade),
            ),
        );
        // This one is exact: 40 bought, 10 taken by sales, 2 back and 3 on notes without a sale
        // leave 29.
        if (shop.free(product) !== BOUGHT - taken + back - alone)
          faults.push(["balance", shop.free(product), BOUGHT, taken, back, alone]);
      }
      for (const sale of all) {
        const of = whereabouts(ana, sale);
        for (const line of sale.produtos ?? []) {
          const { ordered, returned, onRoad, least } = of(line.id);
          const isOver = sale.situacao === "CANCELADO" || sale.situacao === "USADO EM MESCLAGEM";
          // The condition splits the whole rest: a cancelled or merged sale may hold nothing at
          // all, and the three limits are for the others. Of 5 ordered and 2 returned, at most 3
          // may be on the road.
          if (isOver ? least : least > ordered || returned > ordered || onRoad > ordered - returned)
            faults.push(["line", sale.numero, sale.situacao, of(line.id)]);
          if (least && !line.stockDecreaseApplied) faults.push(["free and away", sale.numero, of(line.id)]);
        }
        // Return notes name the sale too, but bring goods back, so they are not counted among
        // those that carry it.
        const bearers = notesOf(sale.id!).filter((note) => isSent(note) && note.finalidadeEmissao !== "dev");
        if (bearers.length > 1) faults.push(["notes", sale.numero, bearers.map(({ tipo, numero }) => [tipo, numero])]);
        for (const note of bearers)
          for (const line of sale.produtos ?? []) {
            // Several lines of a note may stand for one line of the sale, so they are added up
            // before they are compared.
            const noted = sum(
              note.produtos!.filter(({ vendaItemId }) => vendaItemId === line.id).map(({ quantidade }) => quantidade),
            );
            if (noted > Number(line.quantidade)) faults.push(["note", sale.numero, noted, line.quantidade]);
          }
      }
      for (const nfce of notes.filter(({ tipo, situacao }) => tipo === "nfce" && situacao === "AUTORIZADA")) {
        const full = notes.filter(
          (note) => note.reimpressao && !isGone(note) && note.referencias?.some(({ chave }) => chave === nfce.chave),
        );
        if (full.filter(isSent).length > 1) faults.push(["replaced twice", nfce.numero]);
        for (const item of nfce.produtos ?? []) {
          // A return may name the coupon's item or the item that took its place on the full note.
          // Both draw on the same pieces: of 3 sold, 2 returned on each would make 4.
          const same = new Set([
            item.id,
            ...full.flatMap(({ produtos = [] }) =>
              produtos.filter(({ referenciaId }) => referenciaId === item.id).map(({ id }) => id),
            ),
          ]);
          const back = sum(
            returnNotes.flatMap(({ produtos = [] }) =>
              produtos.filter(({ referenciaId }) => same.has(referenciaId)).map(({ quantidade }) => quantidade),
            ),
          );
          if (back > Number(item.quantidade)) faults.push(["given back", nfce.numero, back, item.quantidade]);
        }
      }
      expect(faults, told.slice(-25).join("\n")).toEqual([]);
    }

    for (let step = 0; step < STEPS; step++) {
      // Three trucks are kept that have neither completed their trip nor been cancelled, so that
      // loading finds one in most states of the run.
      while (
        allTrucks().filter(({ dispatchStatus }) => dispatchStatus !== "COMPLETED" && dispatchStatus !== "CANCELLED")
          .length < 3
      )
        trucks.push(await shop.truck());
      // Without an open sale only a new one makes sense. Otherwise the draw is among 23 steps and
      // the 12 extra entries, so "load" has 3 chances in 35 and "cancel" has 1.
      const name = living().length ? one([...Object.keys(steps), ...OFTEN]) : "sell";
      const before = goods();
      // The step starts inside a promise, so that what it throws at once, such as NOTHING, also
      // ends up in the text of the outcome.
      const said = await outcome(
        Promise.resolve()
          .then(steps[name]!)
          .then((answer) => {
            // Some helpers answer with the text of a refusal instead of throwing. "done" or an id
            // of 24 hex digits is a success; another text becomes an error here.
            if (typeof answer === "string" && answer !== "done" && !/^[0-9a-f]{24}$/.test(answer))
              throw new Error(answer);
          }),
      );
      if (said.includes(NOTHING)) {
        // A step that found nothing does not count, so the run still makes all of its 200.
        step--;
        continue;
      }
      told.push(`${step} ${name}: ${said}`);
      // The set outlives the run, and the last line of the second run asks for more than 18 of the
      // 23 steps. Run alone, the second has to reach that by itself.
      if (said === "done") done.add(name);
      // "link" issues a note before it ties it to the sale, so goods may have moved by the time it
      // is refused. "giveBack" is spared the comparison as well, but neither is spared the check.
      const isRefused = said !== "done" && !["link", "giveBack"].includes(name);
      if (isRefused) expect(goods(), told.slice(-25).join("\n")).toBe(before);
      check();
    }
    // Refused steps alone would prove nothing.
    if (seed === 2) expect(done.size).toBeGreaterThan(Object.keys(steps).length - 5);
  },
  60_000,
);
