/** Who is named in the text of a bank line. */
import { fold } from "../../../core/filter.ts";
import { WAGES } from "../../titles/shared/advances.ts";
import { isBoleto } from "../shared/statementLines.ts";

const split = new Map<string, readonly string[]>();
const MOST_SPLIT = 20_000;

/** Some banks write the day behind a name, which may be cut off: "PIX TRANSF HELENA D10/03". */
export const withoutDay = (text: string): string => text.trim().replace(/\s*\d\d\/\d\d$/, "");

/** Each of a month's lines is compared with each of those who have paid its amount. */
function wordsOf(text: string): readonly string[] {
  let words = split.get(text);
  if (!words) {
    if (split.size >= MOST_SPLIT) split.clear();
    const all = fold(withoutDay(text))
      .replace(/\bcia\b/g, "companhia")
      .split(/[^a-z\d]+/);
    split.set(text, (words = [...new Set(all.filter((word) => word.length > 2))]));
  }
  return words;
}

/** From this length on, a word may be the beginning of a longer one: "COND EDIF" is how banks write "Condomínio Edifício". */
const SHORTENED = 4;

const isTold = (told: string, word: string) => word === told || (told.length >= SHORTENED && word.startsWith(told));

const CUT = /([a-z]{3,}) (?:d[aeo]s? )?([a-z]{1,3})$/;

/** The last whole word of a name that was cut off, with how the next one begins. */
function cutOff(text: string): string | undefined {
  const [, word, start] = CUT.exec(fold(withoutDay(text))) ?? [];
  return word && `${word} ${start}`;
}

/** The words of a bank's text, with that. */
const toldIn = (text: string): string[] => [...wordsOf(text), ...[cutOff(text) ?? []].flat()];

const isCut = (told: string, name: readonly string[]): boolean =>
  told.includes(" ") && name.some((word, place) => `${word} ${name[place + 1] ?? ""}`.startsWith(told));

/** How many words of a name are told. Among as many, whole ones count more: "Maria" is Maria rather than Mariana. */
const toldOf = (words: readonly string[], name: readonly string[]): number =>
  name.filter((word) => words.some((told) => isTold(told, word))).length +
  Number(words.some((told) => isCut(told, name))) +
  name.filter((word) => words.includes(word)).length / 100;

/**
 * Tells who may have sent a line's money, out of some people. Many pay the same fee on the same day, and some share a first name: if the line has two
 * words of somebody's name or more, it is not from those of whom it has fewer. Who has no name may always be meant.
 */
export function sendersAmong(people: Iterable<string>): (text: string) => (person?: string) => boolean {
  const names = [...new Set(people)].map((person) => [person, wordsOf(person)] as const);
  return (text) => {
    const words = toldIn(text);
    const named = new Map(names.map(([person, own]) => [person, toldOf(words, own)]));
    const most = [...named.values()].reduce((one, other) => Math.max(one, other), 0);
    return (person) => !person || most < 2 || named.get(person) === most;
  };
}

const FORMS = ["ltda", "eireli", "epp", "mei", "me", "sa"];

/** Whether a name has more than one word, without its legal form: one alone is that of many. */
export const isTelling = (name: string): boolean => wordsOf(name).filter((word) => !FORMS.includes(word)).length > 1;

/** How the words of a text begin. */
export const startsOf = (text: string): string[] => toldIn(text).map((word) => word.slice(0, SHORTENED));

/** Whether another name stands before the words that a text has of this one: "Renata Augusto Lima" is not Paulo Augusto Lima. */
function isRelativeIn(words: readonly string[], name: readonly string[]): boolean {
  const first = words.findIndex((told) => name.some((word) => isTold(told, word)));
  return first > 0 && !isTold(words[first]!, name[0]!) && !isBanksWord(words[first - 1]!);
}

const lettersIn = (text: string): string[] => fold(withoutDay(text)).match(/[a-z]+/g) ?? [];

/** How the name ends that a text tells, perhaps cut off. */
const lastIn = (text: string): string =>
  lettersIn(text).findLast((word) => !FORMS.includes(word) && !isBanksWord(word)) ?? "";

/** Whether the text has other last names than this one: "Regina Cristina Moura" is not Regina Cristina Costa. */
function isNamesakeIn(text: string, name: readonly string[]): boolean {
  const last = lastIn(text);
  return (
    name.length > 1 &&
    !name.some((word) => word.startsWith(last)) &&
    !wordsOf(text).some((told) => isTold(told, name.at(-1)!))
  );
}

/** For each text the people of whose names it tells two words, or the only one, and how many. */
function namedIn(texts: readonly string[], people: Iterable<string>): { person: string; told: number }[][] {
  const names = new Map(
    [...new Set(people)].map((person) => [person, wordsOf(person).filter((word) => !FORMS.includes(word))]),
  );
  // Looked up by how their words begin: there may be thousands of people, and hundreds of texts.
  const bearers = new Map<string, [person: string, word: string][]>();
  for (const [person, own] of names)
    for (const word of own) {
      const start = word.slice(0, SHORTENED);
      const known = bearers.get(start);
      if (known) known.push([person, word]);
      else bearers.set(start, [[person, word]]);
    }
  return texts.map((text) => {
    const words = toldIn(text);
    // Whoever is named with two words has one that is not the most common of them, such as "Silva".
    const [common = [], ...rarer] = words
      .map((told) =>
        (bearers.get(told.slice(0, SHORTENED)) ?? []).filter(
          ([person, word]) => isTold(told, word) || isCut(told, names.get(person)!),
        ),
      )
      .toSorted((one, other) => other.length - one.length);
    const likely = new Set(
      [...common.filter(([person]) => names.get(person)!.length < 2), ...rarer.flat()].map(([person]) => person),
    );
    return [...likely].flatMap((person) => {
      const own = names.get(person)!;
      const told = toldOf(words, own);
      return told >= Math.min(2, own.length) && !isRelativeIn(words, own) && !isNamesakeIn(text, own)
        ? [{ person, told }]
        : [];
    });
  });
}

/**
 * For each text the people whom it names fully. Many names begin alike, such as those of all condominiums: then whom it names with the most words.
 */
export const fullyNamedIn = (texts: readonly string[], people: Iterable<string>): string[][] =>
  namedIn(texts, people).map((named) => {
    const most = named.reduce((highest, { told }) => Math.max(highest, told), 0);
    return named.flatMap(({ person, told }) => (told === most ? person : []));
  });

/** Those; or all of whom the text has the first word, perhaps cut off, and no other name behind it. */
export function mayBeNamedIn(text: string, people: readonly string[]): string[] {
  const [named] = fullyNamedIn([text], people);
  const last = toldIn(text).at(-1) ?? "";
  const isCutOff = (person: string) => isTold(last, fold(person).split(" ")[0]!);
  return named!.length
    ? named!
    : people.filter((person) => isCutOff(person) || (isNamedIn(text, person) && !isOtherIn(text, person)));
}

/** As banks call themselves, the ways of money, and what they invest. */
const BANKS_WORDS =
  /^(banco|conta|pix|ted|doc|tev|tbi|transf(erencia)?|receb\w*|env(iad\w)?|pag(to|amento)?|pgto|cred(ito)?|deb(ito)?|cart(ao)?|compra|apl(ic\w*)?|aut(omat\w*)?|res(gate)?|mais|liq(uidacao)?|int|chave|qr\w*|\d.*)$/;

const isBanksWord = (word: string): boolean => BANKS_WORDS.test(word) || isBoleto(word);

/** Whether the text tells only how money has come, and not from whom. */
export const namesNobody = (text: string): boolean => wordsOf(text).every((word) => isBanksWord(word));

/** Whether two texts may tell the same sender, however they cut him off; or neither tells any. */
export function isSameSenderIn(...texts: [string, string]): boolean {
  const [short, long] = texts
    .map((text) => lettersIn(text).filter((word) => !isBanksWord(word) && !/^d[aeo]s?$/.test(word)))
    .toSorted((one, other) => one.length - other.length);
  const isAlike = (word: string) => long!.some((other) => other.startsWith(word) || word.startsWith(other));
  return short!.length ? short!.every(isAlike) : !long!.length;
}

/** Whether two texts tell the same name, be it known here or not. */
export function isSameNameIn(one: string, other: string): boolean {
  const [words, others] = [one, other].map((text) => wordsOf(text).filter((word) => !isBanksWord(word)));
  return words!.filter((word) => others!.includes(word)).length > 1;
}

/** What follows a family name. */
const AFTER_FAMILY = ["filho", "junior", "neto", "sobrinho"];

/** Somebody's family name. Companies have none. */
export function familyOf(person = ""): string | undefined {
  const words = wordsOf(person).filter((word) => !AFTER_FAMILY.includes(word));
  return words.length > 1 && !words.some((word) => FORMS.includes(word)) ? words.at(-1) : undefined;
}

/** Whether the text names somebody of the person's family, perhaps cut off. */
export function isFamilyNamedIn(text = "", person = ""): boolean {
  const family = familyOf(person);
  if (!family) return false;
  const [word = "", start = ""] = cutOff(text)?.split(" ") ?? [];
  const isCutHere = start.length > 1 && !isBanksWord(word) && family.startsWith(start);
  return isCutHere || wordsOf(text).some((told) => isTold(told, family));
}

/**
 * Of people with a common family name those who have the most family names of the text: "Simone Cardoso Pereira" is Paula Cardoso Pereira's mother
 * rather than Alice Pereira's.
 */
export function nearestIn(text: string, people: readonly string[]): string[] {
  const words = toldIn(text);
  const shared = people.map((person) => toldOf(words, wordsOf(person).slice(1)));
  const most = Math.max(...shared);
  return people.filter((_, place) => shared[place] === most);
}

/** What those have who are nearest to the family that the text names. */
export function familyIn<One>(text = "", all: readonly One[], personOf: (one: One) => string | undefined): One[] {
  const family = all.filter((one) => isFamilyNamedIn(text, personOf(one)));
  const nearest = nearestIn(
    text,
    family.map((one) => personOf(one)!),
  );
  return family.filter((one) => nearest.includes(personOf(one)!));
}

/** Whether the text has all words of a name. */
export const isWholeIn = (text: string, person = ""): boolean =>
  wordsOf(person).every((word) => wordsOf(text).includes(word));

/** Whether the text has the first word of a name, and then goes on with another one. */
export function isOtherIn(text: string, person: string): boolean {
  const name = wordsOf(person);
  const words = toldIn(text);
  const next = words[words.indexOf(name[0]!) + 1] ?? "";
  return (name.length > 1 && toldOf(words, name) < 2 && /^[a-z]+$/.test(next)) || isNamesakeIn(text, name);
}

/** Banks cut names off, so the first word has to do; where that is shortened too, as in "COND EDIF", the next ones have to follow. */
export function isNamedIn(text = "", person = ""): boolean {
  const [name = ""] = fold(person).split(" ");
  if (name.length < 3 || isBanksWord(name)) return false;
  const words = wordsOf(text);
  const isShortened = words.some((word) => isTold(word, name)) && toldOf(words, wordsOf(person)) >= 2;
  return isShortened || words.some((word) => word.startsWith(name));
}

/** Whether the text names somebody or his family. */
export const isPayerIn = (text = "", person = ""): boolean =>
  (isNamedIn(text, person) && !isOtherIn(text, person)) || isFamilyNamedIn(text, person);

/** Whether the text is what banks call the bill of a card, and not a purchase with one, or what it costs. */
export const paysCard = (text = ""): boolean =>
  /^(?!.*\b(compra|saque|tar|anuid|mensal|iof|electron|maestro|deb(ito)?\b(?! (em conta|aut)))).*\b(cart|visa|master|elo\b|amex|hiper)/.test(
    fold(text),
  );

/** What companies pay each month, in the words of people and banks. A word may stand for several. */
const BILLS: readonly RegExp[] = [
  WAGES,
  /\b(energia|luz|forca|eletric(a|idade)|eletropaulo|enel|cpfl|cemig|copel|celesc|light|energisa|equatorial|coelba|edp|consumo)\b/,
  /\b(aguas?\b|esgoto|sane(a|par)|sabesp|copasa|cagece|embasa|corsan|consumo)/,
  /\b(telef|telecom|internet|celular|fibra|vivo\b|claro\b|tim\b)/,
  /\b((pg)?das|darf|simples|tribut\w*|impost\w*|receita federal|rfb)\b/,
  /\b(fgts|tributos|guias|encargos)\b/,
  /\b(inss|gps|previdenc\w*|darf|tribut\w*|guias|encargos|receita federal|rfb)\b/,
  /\b(vale.(refei|alimenta|transp)|cesta basica|benefic|ticket|alelo|sodexo|vr\b)/,
  /\b(alugue|imob|loca(cao|dor))/,
  /\b(contab|contador)/,
  /\b(tarifas?|tar|iof|pacote|manut\w* (da )?conta)\b/,
  /\b(emprest|financ|cap(ital)? (de )?giro|pronampe|consorcio)/,
  /\bsegur(o|adora)\b/,
  /\b(pro.?labore|retiradas?)\b/,
];

export function billsIn(text = ""): RegExp[] {
  const words = fold(text);
  return BILLS.filter((kind) => kind.test(words));
}

/** As they call the payment of a bill, or of several. */
export const PAYS_BILLS =
  /\b(pag|pgto|tit|boleto|cobranca|fatura|deb\w*\W+(aut|conv)|arrecad|sispag|salario|folha|fornec)/;

/** Whether the text tells of something else than a bill, such as a purchase. */
export const isNoBill = (text = ""): boolean => /\b(compra|saque|electron)\b/.test(fold(text));

/** How they call what comes back, such as a Pix to a closed account or a sale that its buyer disputes, shortened as they like. */
export const SENT_BACK = /\b(dev(?!edor)|estorn|rejeit|cancel|restit|chargeback)/;

/** How banks call cheques, shortened as they like. */
export const CHEQUE = /\bch(eque|q)?s?\b/;

/** Whether a customer's cheque came back, and not what the bank takes for that. */
export const isBounced = (text = ""): boolean =>
  [CHEQUE, SENT_BACK].every((words) => words.test(fold(text))) && !billsIn(text).length;

/** As banks call the money of card companies. */
export const CARDS =
  /\b(?:cartao|cartoes|visa|master|mastercard|elo|cielo|rede|redecard|stone|getnet|pagseguro|pagbank|sumup|sipag|safrapay|infinitepay|mercado ?pago|maquininha|antecipa\w*)\b/;

/** As they call the money of who issues meal vouchers and the like. */
export const VOUCHERS = /\b(ticket|alelo|sodexo|pluxee|vr|verocard|greencard|vale (refeicao|alimentacao))\b/;

/** As they call what somebody has sent himself. */
export const SENT = /\b(pix|ted|doc|tev|transf|dep)/;

/** Whether the text names this payment gateway, however the bank divides its name: "PAGAR.ME PAGAMENTOS" is "PAGARME". */
export function namesGateway(text: string, gateway: string): boolean {
  const [words, name] = [text, gateway].map((one) => fold(one).replaceAll(/[^a-z\d]/g, "")) as [string, string];
  return name !== "" && !isBanksWord(name) && words.includes(name);
}

/**
 * Whether the text names who passes on what others have paid; delivery apps and marketplaces sign with their names. Where none is known, only the way
 * of payment stands in its place, such as "Crédito".
 */
export function namesOperator(text: string, names: readonly string[]): boolean {
  const known = names.filter((name) => wordsOf(name).some((word) => !isBanksWord(word)));
  return [CARDS, VOUCHERS].some((words) => words.test(fold(text))) || fullyNamedIn([text], known)[0]!.length > 0;
}

/** Whether somebody has sent the money himself, and none of these who pass it on. */
export const isSent = (text: string, names: readonly string[]): boolean =>
  SENT.test(fold(text)) && !namesOperator(text, names);
