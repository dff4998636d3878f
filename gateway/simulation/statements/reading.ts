/**
 * Ana reads the bank's file as people do. She knows what each line is: she agrees to what names the right people, and to nothing that names others.
 * What the system has made of it is then held against the truth.
 */
import type { CartaCreditoJson } from "#schema/cartacredito/carta_credito_pb.js";
import type { CaixaJson } from "#schema/caixa/caixa_pb.js";
import type { ConciliarItemJson, ExtratoLancamentoJson, SugestaoJson } from "#schema/conciliacao/conciliacao_pb.js";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { Refusal } from "../../core/errors.ts";
import { cents } from "../sales.ts";
import type { Company, Line, Looks } from "./company.ts";
import { creditOf } from "./troubles.ts";

export const outcomes = [
  "right by itself",
  "WRONG WITHOUT A QUESTION",
  "right, proposed first",
  "right, after wrong proposals",
  "new, and booked so",
  "new, after wrong proposals",
  "booked as new though it was open",
  "BOOKED AS NEW WITHOUT A QUESTION",
  "paid on another debt of the same person",
  "paid on a wrong debt",
  "left open",
] as const;

export interface Read {
  line: Line;
  outcome: (typeof outcomes)[number];
  /** What the system said, and what Ana answered. */
  talk: string[];
}

/** What is open or lies elsewhere, and what stands in the bank's account: how much it is, and how people tell it from others. */
type Seen = Map<string, Looks & { cents: number; isAccount?: boolean; wasOpen?: boolean }>;

async function look(company: Company): Promise<Seen> {
  const { town } = company;
  const seen: Seen = new Map();
  for (const { id = "", pessoaNome, divida, vencimento = "" } of await town.list<ContasJson>("/contas/list", {
    situacao: "PENDENTE",
  }))
    seen.set(id, {
      cents: cents(divida),
      looks: `${pessoaNome} ${divida} ${vencimento.slice(0, 10)}`,
      who: pessoaNome,
      wasOpen: company.looks.has(id),
    });
  for (const { id = "", divida, pessoa } of await town.list<PedidoJson>("/pedidos/list", { situacao: "PENDENTE" }))
    seen.set(id, { cents: cents(divida), looks: `order ${pessoa?.nome} ${divida}`, who: pessoa?.nome });
  for (const { id = "", nome = "" } of await town.list<CaixaJson>("/caixas/list", {})) {
    if (id === "bank") continue;
    const { saldo } = await town.call<{ saldo?: number }>("Ana", "POST", "/movimento-caixa/saldo", { caixaId: id });
    seen.set(id, { cents: cents(saldo), looks: nome, isAccount: true });
  }
  for (const { id = "", valor } of await town.list<MovimentoCaixaJson>("/movimento-caixa/list", { caixa: "bank" }))
    seen.set(id, { cents: cents(valor), looks: `entered ${valor}` });
  // What customers have paid too much.
  for (const who of company.names) seen.set(creditOf(who), { cents: 0, looks: creditOf(who), who });
  for (const { pessoa, saldo } of await town.list<CartaCreditoJson>("/cartas-credito/list", { situacao: "ABERTA" })) {
    const credit = seen.get(creditOf(pessoa?.nome ?? ""));
    if (credit) credit.cents += cents(saldo);
  }
  for (const [id, { looks, who }] of seen) company.looks.set(id, { looks, who });
  return seen;
}

const linesOf = ({ town }: Company, match: Record<string, string>) =>
  town.list<ExtratoLancamentoJson>("/conciliacao/list", { caixaId: "bank", ...match });

const movementsOf = ({ movimentoCaixaId = "", movimentoCaixaIds = [] }: ExtratoLancamentoJson) =>
  movimentoCaixaIds.length ? movimentoCaixaIds : [movimentoCaixaId];

interface Fault {
  text: string;
  /** Whether it is at least with the right person. */
  isHis: boolean;
}

/**
 * What lines that were settled together have become if that is wrong; nothing if it is right. Of two debts that look the same, either will do, and
 * so will any money of that amount that was entered before.
 */
function faultOf(
  { looks }: Company,
  lines: readonly Line[],
  stored: readonly ExtratoLancamentoJson[],
  before: Seen,
  after: Seen,
): Fault | undefined {
  const textOf = (ids: Iterable<string>) =>
    [...ids]
      .map((id) => looks.get(id)?.looks ?? id)
      .toSorted()
      .join(", ") || "new";
  const whoseOf = (ids: Iterable<string>) =>
    [...new Set([...ids].map((id) => looks.get(id)?.who ?? id))].toSorted().join();
  const moreOf = (id: string) => (after.get(id)?.cents ?? 0) - (before.get(id)?.cents ?? 0);
  // Some debts are open again.
  const again = [...after].flatMap(([id, { wasOpen }]) => (wasOpen && !before.has(id) ? id : []));
  const changed = [...before.keys(), ...again].filter((id) => moreOf(id));
  const known = stored.flatMap(movementsOf).filter((id) => before.has(id));
  const own = new Set([...known, ...changed.filter((id) => !before.get(id)?.isAccount)]);
  // What pays a debt also moves it from one account to another, and fees are booked in one.
  const come = lines.reduce((sum, line) => sum + line.cents, 0);
  const made = own.size ? own : changed.filter((id) => moreOf(id) === -come);
  const meant = new Set(lines.flatMap(({ is }) => is));
  if (textOf(made) === textOf(meant)) return undefined;
  return { text: `became ${textOf(made)}, and is ${textOf(meant)}`, isHis: whoseOf(made) === whoseOf(meant) };
}

/** Whether a text tells of the line's own people and things, and of no others. What names nobody is trusted where it only proposes. */
function isAbout({ names }: Company, { is, words, must = "", mayBe }: Line, text: string, isProposal = false): boolean {
  const others = words.reduce((left, word) => left.replaceAll(word, ""), text);
  if (mayBe && text.includes(mayBe)) return true;
  if (!(is.length || must) || !text.includes(must) || names.some((name) => others.includes(name))) return false;
  return isProposal || words.some((word) => text.toLowerCase().includes(word.toLowerCase()));
}

/** "Lançar": Ana reads what the money may be, and agrees to the first that is right. */
async function launch(company: Company, line: Line, id: string, talk: string[]): Promise<void> {
  const denied: string[] = [];
  const person = company.isThorough && line.who ? await company.personOf(line.who) : {};
  for (let said = {}; ;)
    try {
      await company.town.call("Ana", "POST", "/conciliacao/lancar", {
        lancamentoId: id,
        descricao: line.text.slice(0, 80),
        ...person,
        ...said,
      });
      return;
    } catch (error) {
      if (!(error instanceof Refusal) || error.code !== "MESMO_DINHEIRO") throw error;
      const questions = error.message.split("\n");
      const same = questions.find((question) => isAbout(company, line, question));
      talk.push(...questions.map((question) => `${question === same ? "yes" : "no"}: ${question}`));
      denied.push(...questions);
      said = same ? { mesmoDinheiro: "SIM", pergunta: same } : { mesmoDinheiro: "NAO", pergunta: denied.join("\n") };
    }
}

function outcomeOf(line: Line, fault: Fault | undefined, talk: readonly string[]): Read["outcome"] {
  const isFirst = !talk.length || talk[0]!.startsWith("yes");
  const isAgreed = talk.some((one) => one.startsWith("yes"));
  const { mayBe = "" } = line;
  if (mayBe && talk.some((one) => one.startsWith("yes") && one.includes(mayBe)))
    return isFirst ? "right, proposed first" : "right, after wrong proposals";
  // Such as money that only comes back.
  if (!line.is.length && line.must && !isAgreed)
    return talk.length ? "booked as new though it was open" : "BOOKED AS NEW WITHOUT A QUESTION";
  if (!line.is.length && isAgreed && !fault) return isFirst ? "right, proposed first" : "right, after wrong proposals";
  if (!fault && !line.is.length) return talk.length ? "new, after wrong proposals" : "new, and booked so";
  if (!fault) return isFirst ? "right, proposed first" : "right, after wrong proposals";
  if (!talk.length) return "BOOKED AS NEW WITHOUT A QUESTION";
  if (!isAgreed) return "booked as new though it was open";
  return fault.isHis ? "paid on another debt of the same person" : "paid on a wrong debt";
}

const fileOf = (lines: readonly Line[]) =>
  `OFXHEADER:100\r\n<OFX><BANKTRANLIST>${lines
    .map(
      ({ day, cents: amount, text }, place) =>
        `<STMTTRN><TRNTYPE>OTHER<DTPOSTED>${day.replaceAll("-", "")}120000[-3:BRT]<TRNAMT>${(amount / 100).toFixed(2)}<FITID>${day}${place}<MEMO>${text}</STMTTRN>`,
    )
    .join("\r\n")}</BANKTRANLIST></OFX>`;

/** Ana reads what the bank has told since the last time. */
export async function readLines(company: Company, lines: readonly Line[]): Promise<Read[]> {
  const { town } = company;
  const read: Read[] = [];
  const before = await look(company);
  const arquivo = Buffer.from(fileOf(lines)).toString("base64");
  await town.call("Ana", "POST", "/conciliacao/importar", { caixaId: "bank", arquivo });
  let now = await look(company);
  const left = new Map<string, Line>();
  const stored = await linesOf(company, {});
  const waiting = lines.map((line, place) => ({
    line,
    own: stored.find(({ documento }) => documento === `${line.day}${place}`)!,
  }));
  // Nobody can tell lines apart that read alike: what was matched at once is any of them.
  const textOf = ({ day, text, cents: amount }: Line) => `${day} ${text} ${amount}`;
  const isMatched = ({ own }: (typeof waiting)[number]) => own.situacao !== "PENDENTE";
  for (const alike of Map.groupBy(waiting, ({ line }) => textOf(line)).values()) {
    const meant = alike.map(({ line }) => line);
    for (const one of alike.toSorted((a, b) => Number(isMatched(b)) - Number(isMatched(a)))) {
      const fitting = isMatched(one)
        ? meant.findIndex((line) => !faultOf(company, [line], [one.own], before, before))
        : 0;
      [one.line] = meant.splice(Math.max(0, fitting), 1) as [Line];
    }
  }
  for (const { line, own } of waiting) {
    if (own.situacao === "PENDENTE") left.set(own.id!, line);
    // What an import does to one line can't be told from what it does to others: only what was entered before is matched by it.
    else {
      const fault = faultOf(company, [line], [own], before, before);
      read.push({
        line,
        talk: [own.contrapartida ?? "", fault?.text ?? ""],
        outcome: fault ? outcomes[1] : outcomes[0],
      });
    }
  }

  /** Lets Ana do something about the open lines, and looks at what has become of them. */
  const settle = async (talk: string[], work: () => Promise<unknown>) => {
    await work();
    const after = await look(company);
    const open = new Set((await linesOf(company, { situacao: "PENDENTE" })).map(({ id }) => id));
    const done = [...left].filter(([id]) => !open.has(id));
    const own = (await Promise.all(done.map(([id]) => linesOf(company, { id })))).flat();
    const fault = faultOf(
      company,
      done.map(([, line]) => line),
      own,
      now,
      after,
    );
    for (const [id, line] of done) {
      read.push({ line, talk: [...talk, fault?.text ?? ""], outcome: outcomeOf(line, fault, talk) });
      left.delete(id);
    }
    now = after;
  };

  const { sugestoes = [] } = await town.call<{ sugestoes?: SugestaoJson[] }>("Ana", "POST", "/conciliacao/sugerir", {
    caixaId: "bank",
  });
  const talks = new Map<string, string[]>();
  for (const { juntos = [], descricao = "", ...own } of sugestoes) {
    const itens: ConciliarItemJson[] = [own, ...juntos].map(
      ({ lancamentoId, movimentoCaixaId, movimentoCaixaIds, contaId }) => ({
        ...{ lancamentoId, movimentoCaixaId, movimentoCaixaIds, contaId },
      }),
    );
    const ids = itens.map(({ lancamentoId }) => lancamentoId!);
    if (!ids.every((id) => left.has(id))) continue;
    const isMeant = ids.every((id) => isAbout(company, left.get(id)!, descricao, true));
    const talk = [`${isMeant ? "yes" : "no"}: ${descricao}`];
    if (isMeant) await settle(talk, () => town.call("Ana", "POST", "/conciliacao/conciliar", { itens }));
    else talks.set(ids[0]!, talk);
  }
  for (const [id, line] of [...left]) {
    // Another line may have brought this one with it.
    if (!left.has(id)) continue;
    const talk = talks.get(id) ?? [];
    await settle(talk, () => launch(company, line, id, talk));
  }
  for (const line of left.values()) read.push({ line, talk: [], outcome: "left open" });
  return read;
}
