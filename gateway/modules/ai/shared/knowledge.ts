/** Searches an agent's knowledge for passages about a question. */
import { fold } from "../../../core/filter.ts";

export interface Passage {
  /** Title of the source. */
  title: string;
  text: string;
}

const LONGEST = 700;

/** Splits a text into passages of a length that fits a message: short paragraphs are joined, long ones split by sentences. */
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
    // Join a heading with the text after it.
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

/** Synonyms, since people often ask with another word than the source uses. */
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

/** The stems of the words in a text, so that "entregas" finds "entregam". */
export const termsOf = (text: string): string[] =>
  (fold(text).match(/[a-z\d]{2,}/g) ?? [])
    .filter((word) => !little.has(word))
    .map((word) => alike.find(([, words]) => words.test(word))?.[0] ?? singular(word).slice(0, 5));

/** Subjects on which a company's rules hold for all of its goods. */
const subjects = ["~troca", "~entrega", "~pagar", "~horario"];
/** Words that, after "trocar", mean changing data or appointments, not an exchange of goods. */
const matters =
  /^(senha|conta|cadastro|login|acesso|plano|nome|data|telefone|e-?mail|consulta|reserva|agendamento|pedido)s?$/;
const AWAY = /^(para|pra|pro|em|no|na|nos|nas|ate|de|do|da)$/;
const HERE = /^(casa|domicilio|loja|dinheiro|vezes|voces|vcs)$/;

/**
 * Words of a question that name goods, or ask for a time in another way: "Posso trocar um vestido?", "Qual o prazo?".
 * Places, names and numbers do not count: a rule for one place does not hold for another.
 */
function goodsIn(question: string): Set<string> {
  // With several questions, an unknown word may be the subject of one.
  if (question.split(/[\n?]/).filter((part) => termsOf(part).length).length > 1) return new Set();
  const words = question.match(/[\p{L}\d-]+|[.!?\n]/gu) ?? [];
  const found = words.flatMap((word, index) => {
    const [text, before] = [fold(word), fold(words[index - 1] ?? ".")];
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

/** Cache of the passages' terms. */
const known = new WeakMap<Passage, Terms>();

function termsIn(passage: Passage): Terms {
  let found = known.get(passage);
  if (!found) {
    found = { terms: new Set(termsOf(`${passage.title} ${passage.text}`)), own: new Set(termsOf(passage.text)) };
    known.set(passage, found);
  }
  return found;
}

/** A passage with its score: the covered part of the question, from 0 to 1. */
export type Found<Piece> = Piece & { score: number };

/** The passages that cover enough of the question, the best first. Words found in no passage lower the score most. */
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
  // Words found in no passage count against all of them, except for goods where any will do.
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
      // Prefer the shorter passage among equals.
      .sort((one, other) => other.score - one.score || one.size - other.size)
      .slice(0, limit)
      .map(({ size: _, ...found }) => found as unknown as Found<Piece>)
  );
}
