/** Finds, in what an agent knows, the passages that have to do with a question. */
import { plain } from "./words.ts";

export interface Passage {
  /** Where it stands, such as the title of a source. */
  title: string;
  text: string;
}

const LONGEST = 700;

/** Paragraphs, the short ones together and the long ones in sentences: as much as one would send to somebody. */
export function passagesIn(title: string, text: string): Passage[] {
  const pieces = text.split(/\r?\n\s*\r?\n/).flatMap((paragraph) => {
    const bare = paragraph.trim().replace(/[ \t]+/g, " ");
    return bare.length <= LONGEST
      ? [bare]
      : (bare.match(/[^.!?\n]+(?:[.!?]+|\n|$)/g) ?? [bare]).map((part) => part.trim().slice(0, LONGEST));
  });
  const found: string[] = [];
  for (const piece of pieces.filter(Boolean)) {
    const before = found.at(-1);
    // A heading says nothing without what follows it.
    const isHeading = before !== undefined && before.length < 60 && !/[.!?:]$/.test(before);
    if (isHeading) found[found.length - 1] = `${before}\n${piece}`;
    else found.push(piece);
  }
  return found.map((piece) => ({ title, text: piece }));
}

const little = new Set(
  (
    "a o as os um uma uns umas dias de do da dos das em no na nos nas por pelo pela para pra pro com sem e ou mas que se me te lhe meu minha meus minhas seu sua seus suas voces voce vc vcs eu ele ela nos eles elas " +
    "qual quais quanto quanta quantos quantas quando como onde quem porque oi ola bom boa dia tarde noite obrigado obrigada favor gentileza tem temos tenho ter sao ser esta estao estou foi fica ficam sei saber queria quero gostaria " +
    "preciso pode podem posso consigo consegue ha isso isto esse essa este esta aquele ai aqui la ja ainda mais muito so tambem ate sobre algum alguma alguem ao aos tudo bem fazer faz fazem faco nao sim gostar gostei vi caso se for depois antes agora por"
  ).split(" "),
);

/** People ask with one word for what is written with another. */
const alike: [term: string, words: RegExp][] = [
  ["~preco", /^(preco|cust(a|am|ou|o)$|valor)/],
  ["~entrega", /^(entreg|frete|envi(o|os|a|am|ar|amos)$|chega)/],
  ["~troca", /^(troca|devol)/],
  ["~horario", /^(horario|abr(e|em|ir|imos)$|abert|fech(a|am|amos|ar)$|funcion)/],
  ["~pagar", /^(pag(ar|amento|amentos|o)$|parcel|pix$|cart(ao|oes)$|boleto)/],
  ["~endereco", /^(endereco|rua$|avenida$)/],
  ["~garantia", /^(garanti|defeito)/],
];

const singular = (word: string): string =>
  word
    .replace(/([aeo])is$/, "$1l")
    .replace(/[oa]es$/, "ao")
    .replace(/(?<=..)s$/, "");

/** The beginnings of words, so that "entregas" finds "entregam". */
export const termsOf = (text: string): string[] =>
  (plain(text).match(/[a-z\d]{2,}/g) ?? [])
    .filter((word) => !little.has(word))
    .map((word) => alike.find(([, words]) => words.test(word))?.[0] ?? singular(word).slice(0, 5));

/** What a company says of these holds for all of its goods. */
const subjects = ["~troca", "~entrega", "~pagar", "~horario"];
/** Who wants to change one of these has another matter than an exchange of goods. */
const matters =
  /^(senha|conta|cadastro|login|acesso|plano|nome|data|telefone|e-?mail|consulta|reserva|agendamento|pedido)s?$/;
const AWAY = /^(para|pra|pro|em|no|na|nos|nas|ate|de|do|da)$/;
const HERE = /^(casa|domicilio|loja|dinheiro|vezes|voces|vcs)$/;

/**
 * The words of a question that name its goods, or ask for a time in another way: "Posso trocar um vestido?", "Qual o prazo?".
 * Places, names and numbers are none of them: what is said of one place does not hold for another.
 */
function goodsIn(question: string): Set<string> {
  // Beside another question, a word that nobody knows may be its subject.
  if (question.split(/[\n?]/).filter((part) => termsOf(part).length).length > 1) return new Set();
  const words = question.match(/[\p{L}\d-]+|[.!?\n]/gu) ?? [];
  const found = words.flatMap((word, index) => {
    const [text, before] = [plain(word), plain(words[index - 1] ?? ".")];
    const isName = /^\p{Lu}/u.test(word) && !/^[.!?\n]$/.test(before);
    const isAway = AWAY.test(before) && !HERE.test(text);
    return isName || isAway || /\d/.test(text) || matters.test(text) ? [] : termsOf(word);
  });
  return new Set(found.filter((term) => !term.startsWith("~")));
}

interface Terms {
  terms: ReadonlySet<string>;
  own: ReadonlySet<string>;
}

/** A passage is taken apart once, however many questions are asked of it. */
const known = new WeakMap<Passage, Terms>();

function termsIn(passage: Passage): Terms {
  let found = known.get(passage);
  if (!found) {
    found = { terms: new Set(termsOf(`${passage.title} ${passage.text}`)), own: new Set(termsOf(passage.text)) };
    known.set(passage, found);
  }
  return found;
}

/** With 0 to 1: how much of the question it covers. */
export type Found<Piece> = Piece & { score: number };

/** The passages that cover enough of the question, the best first. What no passage knows counts most against all of them. */
export function findPassages<Piece extends Passage>(
  question: string,
  passages: readonly Piece[],
  { limit = 5, least = 0.5 } = {},
): Found<Piece>[] {
  const wanted = [...new Set(termsOf(question))];
  if (!wanted.length || !passages.length) return [];
  const read = passages.map((passage) => ({ passage, ...termsIn(passage) }));
  const weights = new Map(
    wanted.map((term) => {
      const count = read.filter(({ terms }) => terms.has(term)).length;
      return [term, Math.log(1 + (passages.length + 1) / (count + 0.5))] as const;
    }),
  );
  const sum = (terms: readonly string[]) => terms.reduce((total, term) => total + weights.get(term)!, 0);
  const total = sum(wanted);
  const goods = goodsIn(question);
  // What no passage knows at all counts against each of them, but for the goods where it does not matter which.
  const counted = sum(wanted.filter((term) => !goods.has(term) || read.some(({ terms }) => terms.has(term))));
  const asked = subjects.filter((subject) => weights.has(subject));
  return (
    read
      .map(({ passage, terms, own }) => {
        const covered = wanted.reduce(
          (sum, term) => sum + (own.has(term) ? weights.get(term)! : terms.has(term) ? weights.get(term)! * 0.8 : 0),
          0,
        );
        const isOnSubject = asked.length > 0 && asked.every((subject) => own.has(subject));
        return { ...passage, score: covered / (isOnSubject ? counted : total), size: own.size };
      })
      .filter(({ score }) => score >= least)
      // Of two that say it, the one that says little else.
      .sort((one, other) => other.score - one.score || one.size - other.size)
      .slice(0, limit)
      .map(({ size: _, ...found }) => found as unknown as Found<Piece>)
  );
}
