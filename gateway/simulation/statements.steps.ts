/**
 * A week of the bank, as offices read it: what was entered stands in its file beside what nobody has entered yet. Ana agrees to whatever names
 * those whose money it is, and to nothing else.
 */
import type { ExtratoLancamentoJson, SugestaoJson } from "#schema/conciliacao/conciliacao_pb.js";
import { dayOf } from "../../src/core/money/days.ts";
import { Refusal } from "../core/errors.ts";
import { importLines, matchLines, owedByAcquirer } from "./bank.ts";
import { reais } from "./paper.ts";
import { billsOf } from "./purchases.ts";
import {
  cents,
  closeSale,
  isHisOwn,
  openSales,
  openTitles,
  payOldest,
  readSale,
  saleText,
  statement,
  UNSAID,
} from "./sales.ts";
import { NotNow, step, type Choice } from "./story.ts";
import { customers, staff, SUPPLIER, type Customer, type Sale, type Town } from "./town.ts";

/** Money that came or went without anybody entering it. */
interface News {
  /**
   * A clause without a full stop, as readWeek joins several of them into one sentence.
   */
  says: string;
  /** Whom its line names. */
  names: string;
  /** Whether he surely sends it himself: nobody pays instalments of the coming months for a friend. */
  isOwn?: boolean;
  /** What else a question about it tells. */
  about?: RegExp;
  /** How much it is, as its sender knows it; nothing if he has nothing to pay. */
  amount: (town: Town) => Promise<number>;
  /** What it means on paper. */
  note: (town: Town, cents: number) => void;
}

/**
 * Adds up in cents what is open; where the money leaves the bank, the caller puts the minus in
 * front.
 */
const sum = (titles: readonly { divida?: number }[]) => titles.reduce((all, { divida }) => all + cents(divida), 0);
const FEE = 1290;
const SALES = "VENDAS CARTAO";
/**
 * Names that make a question one about somebody else, and that make a line of the bank a Pix.
 */
const everybody = [...Object.keys(customers), ...Object.keys(staff), "Fábrica"];

/** The days on which something was sold by card. */
const cardSales = ({ paper }: Town) =>
  new Set(paper.money.filter(({ to }) => to === "acquirer").map(({ at }) => dayOf(new Date(at))));

/** Friends pay within some days. */
const isOld = ({ soldAt = 0 }: Sale) => Date.now() - soldAt > 7 * 86_400_000;

/**
 * Each kind draws whom or what it is about, and cannot happen when nothing is left to draw from.
 * What it returns runs later: readWeek asks every `amount` before the bank's file is read, and
 * calls `note` only after Ana has answered. Positive cents come in, negative ones go out, and 0
 * leaves the news out of the file and off the paper.
 */
const kinds: ((choice: Choice, town: Town) => News)[] = [
  (choice, town) => {
    // Whoever has an open sale is left to other kinds, since the amount below counts only his
    // titles.
    const name = choice.one(
      (Object.keys(customers) as Customer[]).filter(
        (one) => town.paper.owes(one) > 0 && !openSales(town).some(({ customer }) => customer === one),
      ),
    );
    return {
      says: `${name} sends all that he owes`,
      names: name,
      isOwn: true,
      // Titles that are not his own are left out: they are what the acquirer pays, as a kind below
      // shows.
      amount: async () => sum((await openTitles(town, { tipo: "rec", pessoaId: customers[name].id })).filter(isHisOwn)),
      note: (_, amount) => payOldest(town, name, "bank", amount, UNSAID),
    };
  },
  (choice, town) => {
    const sale = choice.one(openSales(town).filter(({ customer }) => customer !== "stranger"));
    return {
      says: `${sale.customer} sends the money for ${saleText(town, sale)}`,
      names: sale.customer,
      isOwn: isOld(sale),
      amount: async () => cents((await readSale(town, sale)).divida),
      note(_, amount) {
        town.paper.pay(sale.customer, "bank", amount, UNSAID, sale);
        town.settled.add(sale);
        closeSale(town, sale);
      },
    };
  },
  (choice, town) => {
    // Below zero on paper means that the company owes her.
    const name = choice.one((["Bruna", "Lia"] as const).filter((one) => town.paper.owes(one) < 0));
    return {
      says: `${name} gets her commissions`,
      names: name,
      amount: async () => -sum(await openTitles(town, { tipo: "pag", pessoaId: staff[name].id })),
      note: (_, amount) => town.paper.pay("bank", name, -amount, UNSAID),
    };
  },
  (choice, town) => {
    // Drawn only as a condition: without a debt to the supplier this kind cannot happen. The
    // acquirer's payment below does the same with its 100 cents.
    choice.one([town.paper.owes(SUPPLIER)].filter((owed) => owed < 0));
    return {
      says: "the supplier's next bill is paid",
      names: "Fábrica",
      amount: async () => -cents((await billsOf(town))[0]?.divida),
      note: (_, amount) => town.paper.pay("bank", SUPPLIER, -amount, UNSAID),
    };
  },
  (choice, town) => {
    choice.one([owedByAcquirer(town)].filter((owed) => owed > 100));
    return {
      says: "the acquirer pays its sales",
      names: SALES,
      amount: () => Promise.resolve(owedByAcquirer(town)),
      note: (_, amount) => town.paper.pay("acquirer", "bank", amount, UNSAID),
    };
  },
  (choice, town) => {
    const sale = choice.one(
      openSales(town).filter((one) => one.customer !== "stranger" && town.paper.owes(one.customer, one) > 2000),
    );
    // Rounded down: of 2001 cents he sends 1000, and 1001 stay open. It is fixed at the draw, and
    // the paper gets this same half.
    const half = Math.floor(town.paper.owes(sale.customer, sale) / 2);
    return {
      says: `${sale.customer} sends a half of ${saleText(town, sale)}`,
      names: sale.customer,
      isOwn: isOld(sale),
      // The sale itself counts as one, so a sum above 1 means that something else is open too.
      async amount() {
        const { id } = customers[sale.customer as Customer];
        const titles = await openTitles(town, { tipo: "rec", pessoaId: id });
        const sales = await town.list("/pedidos/list", { "pessoa.id": id, situacao: "PENDENTE" });
        // Who owes more pays what was due first.
        return titles.length + sales.length > 1 ? 0 : half;
      },
      // The sale is neither settled nor closed, because its other half is still owed.
      note: () => town.paper.pay(sale.customer, "bank", half, UNSAID, sale),
    };
  },
  (choice, town) => {
    const name = choice.one(
      (Object.keys(customers) as Customer[]).filter(
        (one) => openSales(town).filter(({ customer }) => customer === one).length > 1,
      ),
    );
    const open = openSales(town).filter(({ customer }) => customer === name);
    return {
      says: `${name} sends the money for all open sales at once`,
      names: name,
      isOwn: open.some(isOld),
      async amount() {
        let all = 0;
        for (const sale of open) all += cents((await readSale(town, sale)).divida);
        return all;
      },
      // Divides the money by what each sale owes on paper, as the one amount of the line does not
      // tell the shares.
      note() {
        for (const sale of open) {
          town.paper.pay(name, "bank", town.paper.owes(name, sale), UNSAID, sale);
          town.settled.add(sale);
          closeSale(town, sale);
        }
      },
    };
  },
  (choice, town) => {
    const name = choice.one(["Bruna", "Lia"] as const);
    return {
      says: `${name} gets her wage of 50.00, which Ana has entered, with her commissions`,
      names: name,
      // Asking for the amount also enters the wage, so it may run only once. The bill has to exist
      // before the open titles are added up, or the 50.00 would be missing from the sum.
      async amount() {
        const bill = { tipo: "pag", descricao: `Salário ${name}`, valor: 50, vencimento: new Date().toISOString() };
        const { id: pessoaId } = staff[name];
        await town.call("Ana", "POST", "/contas", { contas: { ...bill, pessoaId, pessoaNome: name } });
        return -sum(await openTitles(town, { tipo: "pag", pessoaId }));
      },
      note(_, amount) {
        // The wage was never a debt on paper, so it goes to “bank's own” and only the rest pays
        // her commissions: of -8000, 5000 are wage and 3000 commissions.
        town.paper.pay("bank", "bank's own", 5000, UNSAID);
        town.paper.pay("bank", name, -amount - 5000, UNSAID);
      },
    };
  },
  (choice, town) => {
    // One is below the 2500 cents of the bill and the other above, so the line never has the
    // amount that was entered.
    const taken = choice.one([2317, 2703]);
    return {
      says: `the bank takes ${reais(taken)} for energy, for which Ana has entered R$ 25.00`,
      names: "DEB AUT ENERGIA",
      about: /Energia/,
      async amount() {
        const bill = { tipo: "pag", descricao: "Energia", valor: 25, vencimento: new Date().toISOString() };
        await town.call("Ana", "POST", "/contas", { contas: bill });
        return -taken;
      },
      note: () => town.paper.pay("bank", "bank's own", taken, UNSAID),
    };
  },
  (choice, town) => {
    const days = [...cardSales(town)].toSorted();
    const day = choice.one(days);
    return {
      says: `the acquirer pays the sales of ${day}`,
      names: SALES,
      async amount() {
        // Only titles that are still open count, so a day that has been paid already gives 0 and
        // is dropped.
        const titles = (await openTitles(town, { tipo: "rec" })).filter((title) => !isHisOwn(title));
        return sum(titles.filter(({ createdAt }) => dayOf(createdAt!) === day));
      },
      note: (_, amount) => town.paper.pay("acquirer", "bank", amount, UNSAID),
    };
  },
  () => ({
    says: "the bank takes its fee",
    names: "TARIFA PACOTE",
    amount: () => Promise.resolve(-FEE),
    note: (town) => town.paper.pay("bank", "bank's own", FEE, UNSAID),
  }),
];

/** Whether a text tells of nobody else than whom the line names. Nobody has entered the bank's own fee. */
function isAbout({ names, about }: News, text: string): boolean {
  const others = everybody.filter((name) => name !== names && text.includes(name));
  // `about`, where given, decides alone instead of the name: the energy line needs “Energia”. A
  // card payout needs no name, as long as nobody is named. For Bruna's line, a question that tells
  // of Bruna and Lia fails above, and one that names nobody fails here.
  return !others.length && (about?.test(text) ?? (names === SALES || text.includes(names)));
}

/** Ana agrees to the first question that tells of the right people, and says no to all others. */
async function answer(town: Town, { id, descricao }: ExtratoLancamentoJson, news: News): Promise<void> {
  // Gathers the questions of all rounds, because each new no has to repeat the earlier ones: after
  // no to A, a wrong question B is answered with A and B together. A yes sends just the one
  // question. The loop ends when the booking is accepted or refused for another reason.
  const denied: string[] = [];
  let said = {};
  for (;;)
    try {
      await town.call("Ana", "POST", "/conciliacao/lancar", { lancamentoId: id, descricao, ...said });
      return;
    } catch (error) {
      // Only this code is a question to Ana; any other failure ends the step.
      if (!(error instanceof Refusal) || error.code !== "MESMO_DINHEIRO") throw error;
      const questions = error.message.split("\n");
      const same = questions.find((question) => isAbout(news, question));
      denied.push(...questions);
      said = same ? { mesmoDinheiro: "SIM", pergunta: same } : { mesmoDinheiro: "NAO", pergunta: denied.join("\n") };
      town.tell(`${descricao}: ${same ? `yes, “${same}”` : `no, not “${questions.join("”, “")}”`}`);
    }
}

/** Who pays for a friend or relative now and then. Ana hears whom it was for. */
const FRIEND = "CARLOS MENDES";

/** What the bank writes. */
const textOf = (town: Town, { names, isOwn }: News, isFriends: boolean): string => {
  const isCustomer = names in customers && !isOwn;
  // The number of payments on paper makes the text differ from those of earlier weeks, such as
  // “PIX BRUNA 41”. It is the same for all lines of one week, as nothing is noted until the end.
  // readWeek finds its news again by this text, so no two may be alike.
  const who = `${isCustomer && isFriends ? FRIEND : names.toUpperCase()} ${town.paper.money.length}`;
  return everybody.includes(names) ? `PIX ${who}` : who;
};

export const readWeek = step<{ all: News[]; isFriends: boolean }>({
  hasHappened: true,
  weight: 6,
  // Two to four kinds are tried, and those that cannot happen now are dropped, so fewer may
  // remain.
  draw(choice, town) {
    const drawn = Array.from({ length: choice.number(2, 4) }, () => {
      try {
        return choice.one(kinds)(choice, town);
      } catch (error) {
        if (error instanceof NotNow) return undefined;
        throw error;
      }
    });
    // One piece of news for each name, the last one drawn: two for Bruna would give two lines with
    // the same text.
    const all = [...new Map(drawn.flatMap((one) => (one ? [[one.names, one]] : []))).values()];
    // Again only a condition: with no news left, the whole step cannot happen.
    choice.one(all);
    return { all, isFriends: choice.number(0, 2) === 2 };
  },
  says: ({ all, isFriends }) =>
    `Nobody enters it, but ${all.map(({ says }) => says).join(", ")}${isFriends ? " (customers by a friend)" : ""}. Ana reads the bank's file.`,
  // Ana's week in its order: the amounts are asked, the file is read in, fitting suggestions are
  // accepted, and what still waits is answered line by line. The paper is written last, since the
  // amounts, the texts and the drawn halves all rest on how it stood before.
  async take({ all, isFriends }, town) {
    const day = dayOf(new Date());
    const told: { news: News; text: string; cents: number }[] = [];
    for (const news of all) {
      const amount = await news.amount(town);
      // Only one line of a file may bear the friend's name, or two customers would get the same
      // text.
      const friends = told.some(({ text }) => text.includes(FRIEND));
      if (amount) told.push({ news, text: textOf(town, news, isFriends && !friends), cents: amount });
    }
    if (!told.length) throw new NotNow();
    // What was entered goes in together with the news, so that the matching has to tell them
    // apart.
    await importLines(town, [...statement(town), ...told.map(({ text, cents }) => ({ day, text, cents }))]);
    const newsOf = ({ descricao }: ExtratoLancamentoJson) => told.find(({ text }) => text === descricao)?.news;
    const open = () => town.list<ExtratoLancamentoJson>("/conciliacao/list", { situacao: "PENDENTE" });
    const byId = new Map((await open()).map((line) => [line.id, newsOf(line)]));
    const { sugestoes = [] } = await town.call<{ sugestoes?: SugestaoJson[] }>("Ana", "POST", "/conciliacao/sugerir", {
      caixaId: "bank",
    });
    // Suggestions for lines that are not news are accepted as they are; for news, only if they
    // tell of the right people.
    const itens = sugestoes.filter(({ lancamentoId, descricao = "" }) => {
      const news = byId.get(lancamentoId);
      return !news || isAbout(news, descricao);
    });
    await town.call("Ana", "POST", "/conciliacao/conciliar", { itens });
    const waiting = await open();
    // News whose line no longer waits, so its line was matched with some entry. If that entry
    // belonged to another line of the same amount, the other line still waits and takes over this
    // news below.
    const matched = told.filter(({ text }) => !waiting.some(({ descricao }) => descricao === text));
    for (const line of waiting) {
      // Of two equal payments to one supplier, either line may have found the one that was entered.
      const news = newsOf(line) ?? matched.find((one) => one.cents === cents(line.valor))?.news;
      // A waiting line that fits no news, by text or by amount, gets no answer and stays open.
      if (news) await answer(town, line, news);
    }
    // The page proposes again what is left after each answer.
    await matchLines(town);
    for (const { news, cents: amount } of told) {
      town.tell(`${news.names}: ${reais(amount)}.`);
      news.note(town, amount);
    }
    // Counted after the notes, so that the payments they have just added count as told by the
    // bank.
    town.toldByBank = town.paper.money.length;
  },
});
