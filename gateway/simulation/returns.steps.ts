import type { DevolucaoJson } from "#schema/devolucao/devolucao_pb.js";
import { HOLDER } from "./bank.ts";
import { priceOf, reais, TAXES, type Line, type Moved } from "./paper.ts";
import {
  cents,
  closeSale,
  isMissed,
  lettersOf,
  lettersOnPaper,
  linesText,
  openSales,
  payJoined,
  readSale,
  saleText,
  shareOf,
  spendLetters,
  taxesOf,
  toDeliver,
} from "./sales.ts";
import { countOnShelf, onShelf } from "./counting.ts";
import { NotNow, step } from "./story.ts";
import {
  COMPANY,
  perTown,
  products,
  type Colleague,
  type Customer,
  type ProductId,
  type Sale,
  type Town,
} from "./town.ts";

interface Return {
  sale: Sale;
  /** The lines that come back whole. */
  places: number[];
  /** Where not all of the only line comes back: how many pieces do. */
  pieces?: number;
  by: Colleague;
  as: "letter" | "cash" | "asPaid";
  /** Whether the company issues its note for them. */
  withNote?: boolean;
  /** Whether somebody counts the goods before the return is finished. */
  isCounted?: boolean;
}
const linesOf = ({ sale, places, pieces }: Return): Line[] =>
  places.map((place) => ({ ...sale.lines[place]!, ...(pieces && { quantity: pieces }) }));

const moneyFor = (town: Town, sale: Sale) => town.paper.money.filter(({ deal }) => deal === sale);
const inBank = (town: Town, sale: Sale): number => town.paper.lies("bank", moneyFor(town, sale));
/** Whether all of it was paid by Pix or in cash, as paper tells it: debts are paid together with others. */
const isPaidAtOnce = (town: Town, sale: Sale): boolean =>
  -town.paper.lies(sale.customer, moneyFor(town, sale)) >= priceOf(sale.lines) &&
  moneyFor(town, sale).every(({ to }) => to === "bank" || to.startsWith("drawer"));

/** What comes back of a sale whose card was disputed is worth only what else was paid for it: the bank has given the rest back. */
const disputedOf = (town: Town, sale: Sale, worth: number): number => {
  const disputed = town.paper.lies(HOLDER, moneyFor(town, sale));
  return disputed && Math.max(0, worth - Math.max(0, priceOf(sale.lines) + town.paper.taxes(sale) - disputed));
};

/** The seller loses as much of her share of a line as its price came back. */
const shareLost = (town: Town, sale: Sale): number =>
  -[...town.returns.get(sale)!.lines].reduce(
    (sum, [line, back]) => sum + Math.round((shareOf(sale, [line]) * priceOf([back])) / priceOf([line])),
    0,
  );

async function issueNote(town: Town, { id }: DevolucaoJson, value: number): Promise<void> {
  const { devolucao } = await town.call<{ devolucao: DevolucaoJson }>("Ana", "POST", `/devolucao/${id}/nfe`);
  town.returnNotes.push(value);
  town.noted.set(devolucao.nfeId!, { kind: "nfe", cents: value, at: Date.now() });
}

/** Names the goods of a sale that come back. */
async function beginReturn(town: Town, facts: Return): Promise<DevolucaoJson> {
  const { sale, places, by } = facts;
  const lines = linesOf(facts);
  const { produtos = [] } = await readSale(town, sale);
  const itens = places.map((place, index) => ({
    vendaItemId: produtos[place]!.id,
    quantidade: lines[index]!.quantity,
  }));
  const request = { pedidoId: sale.id, itens };
  return (await town.call<{ devolucao: DevolucaoJson }>(by, "POST", "/devolucao/gera-from-pedido", request)).devolucao;
}

/** The goods are here, and the customer gets back what he has paid for them. */
async function endReturn(town: Town, facts: Return, devolucao: DevolucaoJson): Promise<void> {
  const { sale, places, by, as, withNote, isCounted } = facts;
  const lines = linesOf(facts);
  const refund = {
    gerarCartaCredito: as === "letter",
    devolverDinheiro: as === "cash",
    devolverComoPagou: as === "asPaid",
    ...(isCounted && { countedBefore: true }),
  };
  await town.call(by, "POST", `/devolucao/${devolucao.id}/finaliza`, refund).catch(async (refusal) => {
    // Otherwise the next return of this sale would be this one, with its lines.
    await town.call(by, "POST", `/devolucao/${devolucao.id}/cancela`, { motivo: "Não pôde ser finalizada" });
    throw refusal;
  });
  const taxes = town.paper.taxes(sale) ? taxesOf(lines) : 0;
  const money: Moved[] = [];
  // Whoever has his signed slip in her own till gives it back to him.
  const unpaid = Math.min(Math.max(0, town.paper.owes(sale.customer, sale)), priceOf(lines) + taxes);
  const slip = town.slipsOf(by).some((one) => one.sale === sale) ? { by, sale, cents: -unpaid } : undefined;
  if (slip) town.signed.push(slip);
  const disputed = disputedOf(town, sale, priceOf(lines) + taxes);
  town.returns.set(sale, {
    money,
    disputed,
    slip,
    id: devolucao.id!,
    lines: new Map(lines.map((line, index) => [sale.lines[places[index]!]!, line])),
    taxes,
  });
  town.paper.owe(sale.customer, COMPANY, -priceOf(lines), "goods that came back", sale);
  town.paper.owe(sale.customer, COMPANY, -taxes, TAXES, sale);
  town.paper.owe(sale.customer, COMPANY, disputed, "what the bank has given back", sale);
  payJoined(town, sale.customer as Customer, sale);
  for (const { product, quantity } of lines) town.paper.carry(sale.customer, "shop", product, quantity, sale);
  if (sale.seller)
    town.paper.owe(COMPANY, sale.seller, shareLost(town, sale), "commission of goods that came back", sale);
  if (as !== "letter") {
    const known = town.paper.money.length;
    // What he had paid with a letter comes back as one.
    const paid = -town.paper.lies(sale.customer, moneyFor(town, sale));
    // So do taxes that he owes or has paid with it, and that no note bears any more.
    const inLetter = Math.max(0, (sale.taxed ?? 0) - taxes - town.paper.taxes(sale));
    const held = -town.paper.owes(sale.customer, sale) - inLetter;
    const back = Math.max(0, Math.min(paid, priceOf(lines) + taxes, held));
    const byPix = as === "asPaid" ? Math.min(back, inBank(town, sale)) : 0;
    town.paper.pay("bank", sale.customer, byPix, by, sale);
    town.payOut(by, sale.customer, back - byPix, sale);
    money.push(...town.paper.money.slice(known));
    town.tell(`${by} hands out ${reais(back - byPix)}${byPix ? `, and gives back ${reais(byPix)} by Pix` : ""}.`);
  }
  if (withNote) await issueNote(town, devolucao, priceOf(lines) + taxes);
}

export const takeBack = step<Return>({
  weight: 6,
  draw: (choice, town) => {
    const sale = choice.one(
      [...town.closed].filter(
        (one) =>
          one.customer !== "stranger" &&
          !town.returns.has(one) &&
          !one.sentTo &&
          !(one.isDelivered && toDeliver(town, one)) &&
          // Nobody knows yet what its note adds.
          !(town.isSilent && town.notes.has(one)),
      ),
    );
    const places = choice.one([sale.lines.map((_, place) => place), [0]]);
    const [{ product, quantity }] = sale.lines as [Line];
    const isInPieces = products[product as ProductId].unit === "UN" && !taxesOf(sale.lines);
    const pieces = places.length === 1 && isInPieces ? choice.number(1, quantity) : undefined;
    const by = choice.one(["Bruna", "Lia"] as const);
    // Nobody hands out more than lies in her drawer.
    const hasCash = town.paper.lies(`drawer ${by}`) >= priceOf(sale.lines) + taxesOf(sale.lines);
    return {
      sale,
      places,
      pieces,
      by,
      as: choice.one(
        hasCash ? ["letter", "cash", ...(isPaidAtOnce(town, sale) ? ["asPaid" as const] : [])] : ["letter"],
      ),
      withNote: town.notes.has(sale),
      // Goods whose card payment was disputed may be taken home again, after the count.
      isCounted:
        places.length === 1 &&
        ["pote", "queijo"].includes(product) &&
        !town.paper.lies(HOLDER, moneyFor(town, sale)) &&
        // What a letter has paid may be refused after the count.
        !town.paper.promises.some(({ deal, why }) => deal === sale && why === "paid with a letter") &&
        choice.number(0, 3) === 3,
    };
  },
  says: (facts, town) => {
    const { sale, as, withNote, by, isCounted } = facts;
    const what = `${sale.customer} brings back ${linesText(linesOf(facts))} of ${saleText(town, sale)}`;
    const how = { letter: "with a letter", cash: "with cash", asPaid: "the way it was paid" }[as];
    return `${what}. ${isCounted ? "Ana counts all that lies there, and then " : ""}${by} finishes the return ${how}${withNote ? " and its note" : ""}.`;
  },
  take: async (facts, town) => {
    const devolucao = await beginReturn(town, facts);
    const [{ product, quantity }] = linesOf(facts) as [Line];
    if (facts.isCounted) await countOnShelf(town, product as ProductId, onShelf(town, product as ProductId) + quantity);
    await endReturn(town, facts, devolucao);
  },
});

/** What customers send back by post: Ana has entered it, and waits for the parcel. */
const parcels = perTown((): { facts: Return; devolucao: DevolucaoJson }[] => []);

export const announceParcel = step<Return>({
  weight: 8,
  draw: (choice, town) => {
    const sale = choice.one(
      [...town.closed].filter(
        (one) =>
          one.customer !== "stranger" &&
          !one.seller &&
          !one.isDelivered &&
          !town.returns.has(one) &&
          inBank(town, one) >= priceOf(one.lines),
      ),
    );
    // Paper doesn't split the taxes of a line.
    const { quantity } = sale.lines[0]!;
    const pieces = choice.number(taxesOf(sale.lines) ? quantity : 1, quantity);
    return { sale, places: [0], pieces, by: "Ana", as: "asPaid" };
  },
  says: (facts, town) =>
    `${facts.sale.customer} wants to send ${linesText(linesOf(facts))} of ${saleText(town, facts.sale)} back by post, and Ana enters that.`,
  take: async (facts, town) => {
    const devolucao = await beginReturn(town, facts);
    parcels(town).push({ facts, devolucao });
    // Nothing has come back yet.
    town.returns.set(facts.sale, { money: [], id: devolucao.id!, lines: new Map(), taxes: 0, isOver: true });
  },
});

export const receiveParcel = step<{ place: number }>({
  hasHappened: true,
  weight: 10,
  draw: (choice, town) => ({ place: choice.one(town.isSilent ? [] : [...parcels(town).keys()]) }),
  says: ({ place }, town) => {
    const { facts } = parcels(town)[place]!;
    return `The parcel of ${facts.sale.customer} arrives, with ${linesText(linesOf(facts))} of ${saleText(town, facts.sale)}. Ana gives the money back the way it was paid.`;
  },
  take: async ({ place }, town) => {
    const [{ facts, devolucao }] = parcels(town).splice(place, 1) as [{ facts: Return; devolucao: DevolucaoJson }];
    await endReturn(town, { ...facts, withNote: town.notes.has(facts.sale) }, devolucao);
    town.returns.get(facts.sale)!.isForGood = true;
  },
});

/** Brings goods of a sale back to the shop, for a letter. */
async function finish(town: Town, sale: Sale, by: Colleague, lines: readonly Line[]): Promise<DevolucaoJson> {
  const { produtos = [] } = await readSale(town, sale);
  const itens = lines.map(({ quantity }, place) => ({ vendaItemId: produtos[place]!.id, quantidade: quantity }));
  const request = { pedidoId: sale.id, itens };
  const { devolucao } = await town.call<{ devolucao: DevolucaoJson }>(
    by,
    "POST",
    "/devolucao/gera-from-pedido",
    request,
  );
  await town.call(by, "POST", `/devolucao/${devolucao.id}/finaliza`, { gerarCartaCredito: true });
  return devolucao;
}

/** All comes back in two parts, whose notes are issued later: first that of the last part. */
export const takeBackInParts = step<{ sale: Sale; pieces: number; by: Colleague }>({
  weight: 4,
  draw: (choice, town) => {
    const sale = choice.one(
      [...town.closed].filter((one) => {
        const [{ product, quantity }] = one.lines as [Line];
        const isInPieces = quantity > 1 && products[product as ProductId].unit === "UN" && !taxesOf(one.lines);
        if (disputedOf(town, one, priceOf(one.lines))) return false;
        return (
          isInPieces && one.lines.length === 1 && town.notes.has(one) && !town.returns.has(one) && !one.isDelivered
        );
      }),
    );
    choice.one(town.isSilent ? [] : [sale]);
    return { sale, pieces: choice.number(1, sale.lines[0]!.quantity - 1), by: choice.one(["Bruna", "Lia"]) };
  },
  says: ({ sale, pieces, by }, town) =>
    `${sale.customer} brings ${by} ${pieces} pieces of ${saleText(town, sale)}, and then the rest, for two letters. Ana issues the note of the rest, and then the other one.`,
  take: async ({ sale, pieces, by }, town) => {
    const [line] = sale.lines as [Line];
    const whole = priceOf([line]);
    const value = priceOf([{ ...line, quantity: pieces }]);
    const first = await finish(town, sale, by, [{ ...line, quantity: pieces }]);
    const rest = await finish(town, sale, by, [{ ...line, quantity: line.quantity - pieces }]);
    town.returns.set(sale, { money: [], id: rest.id!, lines: new Map([[line, line]]), taxes: 0, isForGood: true });
    town.paper.owe(sale.customer, COMPANY, -whole, "goods that came back", sale);
    town.paper.carry(sale.customer, "shop", line.product, line.quantity, sale);
    if (sale.seller)
      town.paper.owe(COMPANY, sale.seller, shareLost(town, sale), "commission of goods that came back", sale);
    await issueNote(town, rest, whole - value);
    await issueNote(town, first, value);
  },
});

const HOURS = 60 * 60_000;

/** The goods had left with a note that can't be cancelled any more, and were never paid: nothing is owed for them then. */
export const takeBackUnpaid = step<{ sale: Sale; by: Colleague }>({
  weight: 8,
  draw: (choice, town) => {
    const isOld = (sale: Sale) =>
      Date.now() - (town.noted.get(town.notes.get(sale) ?? "")?.at ?? Infinity) > 25 * HOURS;
    const isUnpaid = (sale: Sale) =>
      town.paper.owes(sale.customer, sale) === priceOf(sale.lines) + town.paper.taxes(sale);
    return {
      sale: choice.one(openSales(town).filter((sale) => !sale.isDelivered && isOld(sale) && isUnpaid(sale))),
      by: choice.one(["Bruna", "Lia"]),
    };
  },
  says: ({ sale, by }, town) =>
    `${sale.customer} brings ${by} all of ${saleText(town, sale)} back, for which nothing was paid yet.`,
  take: async ({ sale, by }, town) => {
    const devolucao = await finish(town, sale, by, sale.lines);
    const taxes = town.paper.taxes(sale);
    const lines = new Map(sale.lines.map((line) => [line, line]));
    town.returns.set(sale, { money: [], id: devolucao.id!, lines, taxes, isForGood: true });
    town.paper.owe(sale.customer, COMPANY, -priceOf(sale.lines), "goods that came back", sale);
    town.paper.owe(sale.customer, COMPANY, -taxes, TAXES, sale);
    for (const { product, quantity } of sale.lines) town.paper.carry(sale.customer, "shop", product, quantity, sale);
    closeSale(town, sale);
    if (sale.seller)
      town.paper.owe(COMPANY, sale.seller, shareLost(town, sale), "commission of goods that came back", sale);
    await issueNote(town, devolucao, priceOf(sale.lines) + taxes);
  },
});

export const undoReturn = step<{ sale: Sale }>({
  weight: 3,
  draw: (choice, town) => ({
    sale: choice.one(
      [...town.returns]
        .filter(
          ([sale, { isOver, isForGood }]) =>
            !isOver && !isForGood && !sale.lines.some(({ product }) => isMissed(town, product)),
        )
        .map(([sale]) => sale),
    ),
  }),
  says: ({ sale }, town) => `Ana cancels the return of ${saleText(town, sale)}: the goods were never brought back.`,
  take: async ({ sale }, town) => {
    const done = town.returns.get(sale)!;
    const lost = shareLost(town, sale);
    await town.call("Ana", "POST", `/devolucao/${done.id}/cancela`, { motivo: "Registrada por engano" });
    done.isOver = true;
    const { paper } = town;
    const { slip } = done;
    if (slip && town.slipsOf(slip.by).includes(slip)) town.signed.push({ ...slip, cents: -slip.cents });
    // Whoever had got money for it brings that back: cash to Ana, if she has a till.
    for (const { from, cents } of done.money) {
      const isHers = from.startsWith("drawer") && town.openTills.has("Ana");
      paper.pay(sale.customer, isHers ? "drawer Ana" : from, cents, "Ana", sale);
    }
    const lines = [...done.lines.values()];
    paper.owe(sale.customer, COMPANY, priceOf(lines) - (done.disputed ?? 0), "a return that was cancelled", sale);
    paper.owe(sale.customer, COMPANY, done.taxes, TAXES, sale);
    for (const { product, quantity } of lines) paper.carry("shop", sale.customer, product, quantity, sale);
    if (sale.seller) paper.owe(COMPANY, sale.seller, -lost, "commission again", sale);
  },
});

/** A customer pays a sale with what an earlier return has left him. */
export const payWithLetter = step<{ sale: Sale; by: Colleague }>({
  weight: 10,
  draw: (choice, town) => ({
    sale: choice.one(
      openSales(town).filter((sale) => sale.customer !== "stranger" && lettersOnPaper(town, sale.customer) > 0),
    ),
    by: choice.one(["Bruna", "Lia"]),
  }),
  says: ({ sale, by }, town) => `${sale.customer} pays ${by} ${saleText(town, sale)} with a letter, as far as it goes.`,
  take: async ({ sale, by }, town) => {
    const customer = sale.customer as Customer;
    const [letter] = await lettersOf(town, customer);
    if (!letter) throw new NotNow();
    const { divida = 0 } = await readSale(town, sale);
    const amount = Math.min(cents(divida), cents(letter.saldo));
    await town.call(by, "POST", `/pedidos/${sale.id}/payments`, {
      payments: [{ formaPagamentoId: "letter", cartaCreditoId: letter.codigo, valorPago: amount / 100 }],
    });
    spendLetters(town, customer, sale, amount, letter.origemId);
    town.tell(`The letter pays ${reais(amount)}.`);
    if (amount === cents(divida)) closeSale(town, sale);
  },
});
