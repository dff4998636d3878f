/** People and companies with drawn names, and how different banks write them. */
import { cnpjDigit, cpfDigit, fold } from "../../../src/core/format/text.ts";
import type { Choice } from "../story.ts";

/**
 * These lists are split at single spaces, so an entry can't hold a space itself, and a doubled
 * space would let an empty name be drawn. Accents stay here; plain() takes them off where a bank
 * does.
 */
const given =
  "Ana Maria José João Antônio Francisca Carlos Paulo Márcia Luís Adriana Letícia Rafael Patrícia Sérgio Júlia Marcelo Sônia Tiago Aparecida Vanessa Otávio Bruna Célia Diego Fátima Gustavo Helena Íris Jorge Lúcia Mateus Nair Osvaldo Priscila Renato Simone Vicente Yasmin Débora";
const family =
  "Silva Santos Souza Oliveira Pereira Lima Carvalho Ferreira Rodrigues Almeida Costa Gomes Araújo Conceição Ribeiro Nascimento Barbosa Teixeira Mendonça Gonçalves Brandão Leão Freitas Moura Prado Queiroz Assunção Sá Vieira Zanetti";
const trades = "Distribuidora Comercial Tecidos Ferragens Embalagens Transportes Papelaria Alimentos Gráfica Química";

export interface Named {
  name: string;
  /**
   * Digits only, check digits included: 11 for a person, 14 for a company. The banks below cut it
   * by position, so dots or dashes would spoil their texts.
   */
  document: string;
}

const word = (choice: Choice, all: string) => choice.one(all.split(" "));
const digits = (choice: Choice, count: number) => Array.from({ length: count }, () => choice.number(0, 9)).join("");

/**
 * Passing a surname makes a relative of somebody. The order of draws matters: the same choices
 * give the same person only while nothing is drawn in between or moved.
 */
export function drawPerson(choice: Choice, surname = word(choice, family)): Named {
  // The three words are drawn before one entry is picked, so as many draws are used up whether
  // there is a middle name or not.
  const middle = choice.one([
    "",
    "",
    ` ${word(choice, given)}`,
    ` ${word(choice, family)}`,
    ` de ${word(choice, family)}`,
  ]);
  const base = digits(choice, 9);
  const first = cpfDigit(base);
  // The second check digit is reckoned over the nine digits and the first check digit, ten in all.
  return { name: `${word(choice, given)}${middle} ${surname}`, document: base + first + cpfDigit(base + first) };
}

export function drawCompany(choice: Choice): Named {
  // Eight drawn digits and the branch 0001 make twelve; the two check digits bring them to 14.
  const base = `${digits(choice, 8)}0001`;
  const first = cnpjDigit(base);
  return { name: `${word(choice, trades)} ${word(choice, family)}`, document: base + first + cnpjDigit(base + first) };
}

/** Upper case without accents, cut off. */
export const plain = (text: string, most = 99): string => fold(text).toUpperCase().slice(0, most).trim();

/** What a bank writes for money that somebody sends or gets; `day`: such as "05/02". Some hardly tell by whom. */
export type Bank = (isIn: boolean, who: Named, day: string) => string;
/**
 * Names are cut before they are trimmed: "João da Silva" at 8 becomes "JOAO DA", and with the day
 * "JOAO DA05/02". Of the document 12345678909 the masked form shows 456.789.
 */
export const banks: readonly Bank[] = [
  (isIn, { name }) => `PIX ${isIn ? "RECEBIDO" : "ENVIADO"} ${plain(name, 20)}`,
  (_, { name }, day) => `PIX TRANSF ${plain(name, 8)}${day}`,
  (isIn, { name, document }, day) =>
    `Pix - ${isIn ? "Recebido" : "Enviado"} ${day} 14:21 ${document.padStart(14, "0")} ${plain(name, 15)}`,
  (isIn, { name }, day) => `TRANSFERENCIA PIX ${isIn ? "REM" : "DES"}: ${plain(name, 17)} ${day}`,
  (isIn, { name, document }) =>
    `Transferência ${isIn ? "recebida" : "enviada"} pelo Pix - ${name} - •••.${document.slice(3, 6)}.${document.slice(6, 9)}-•• - AGENCIA 1 CONTA 5521-7`,
  (isIn) => (isIn ? "CRED PIX" : "DEB PIX CHAVE"),
];
