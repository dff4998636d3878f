/*
 * Checks the conversion of imported HTML and plain text into legal blocks. Each import case runs
 * through one of the two readers and then through `blocksOf`, and the result is compared as an
 * indented outline, so ids and warnings take no part in the comparison. The last case goes the
 * other way, from marked text to HTML through `resolve` and `asHtml`. The cases share nothing but
 * the small helpers.
 */
import { expect, it } from "vitest";
import type { LegalBlockJson } from "#schema/legaldocs/text_pb.js";
import { blocksOf, linesAsPieces, piecesOf } from "./importedText.ts";
import { asHtml, resolve } from "./texts.ts";

/**
 * One line per block: a space for each level of depth, the type without its prefix, then title,
 * text and rows with empty parts dropped. A clause with neither title nor text therefore prints as
 * "CLAUSE: ", with the trailing space.
 */
const shown = (blocks: readonly LegalBlockJson[], depth = 0): string[] =>
  blocks.flatMap(({ type = "", title, text, rows = [], children = [] }) => [
    `${" ".repeat(depth)}${type.replace("BLOCK_TYPE_", "")}: ${[title, text, ...rows.map(({ cells = [] }) => cells.join(" | "))].filter(Boolean).join(" / ")}`,
    ...shown(children, depth + 1),
  ]);
const ofHtml = (html: string) => shown(blocksOf(piecesOf(html)).blocks);
const ofText = (text: string) => shown(blocksOf(linesAsPieces(text)).blocks);

it("headings of a document are its clauses; lists, tables and marked words stay what they are", () => {
  // The first h1 is the name of the document and is left out when the clause level is chosen. Of
  // the other headings (1, 1 and 2) level 1 wins, so the h2 "Multa" becomes bold text inside its
  // clause.
  expect(
    ofHtml(`<h1>CONTRATO DE LOCA&Ccedil;&Atilde;O</h1><p>As partes ajustam:</p><h1>Do objeto</h1><p>Duas <b>máquinas</b>, conforme a <u>tabela</u>:</p>
    <table><tr><td><p>Item</p></td><td>Valor</td></tr><tr><td>M&aacute;quina &amp; filtro</td><td>R$ 1.800,00</td></tr></table>
    <h1>Do prazo</h1><p>12 meses.</p><ol><li>renovável;</li><li>com aviso.</li></ol><h2>Multa</h2><p><strong>10% do saldo.</strong></p><p><strong>CLÁUSULA TERCEIRA - DO FORO</strong></p><p>Belo Horizonte.</p>`),
  ).toEqual([
    "HEADING: CONTRATO DE LOCAÇÃO",
    "TEXT: As partes ajustam:",
    "CLAUSE: Do objeto / Duas **máquinas**, conforme a ++tabela++:",
    " TABLE: Item | Valor / Máquina & filtro | R$ 1.800,00",
    "CLAUSE: Do prazo / 12 meses.",
    " ITEM: renovável;",
    " ITEM: com aviso.",
    " TEXT: **Multa**",
    " TEXT: **10% do saldo.**",
    "CLAUSE: DO FORO / Belo Horizonte.",
  ]);
  // Numbered titles, as word processors write them.
  expect(
    ofHtml(
      "<p>Termo de uso</p><ol><li><strong>DO OBJETO</strong></li></ol><p>Café.</p><ol><li><strong>DO FORO</strong></li></ol><p>BH.</p>",
    ),
  ).toEqual(["HEADING: Termo de uso", "CLAUSE: DO OBJETO / Café.", "CLAUSE: DO FORO / BH."]);
});

it("lines that a page has broken are one paragraph again", () => {
  // "CONTRATO DE PRESTAÇÃO DE" ends in a small word and both lines are in capitals, so "SERVIÇOS"
  // joins it. "Pelo presente…" is not in capitals and starts a new paragraph.
  expect(
    ofText(
      [
        "CONTRATO DE PRESTAÇÃO DE",
        "SERVIÇOS",
        "Pelo presente instrumento, de um lado Empório Serra Azul, com sede em Belo Horizonte, e de",
        "outro lado Padaria Dois Irmãos, ajustam o que segue:",
        "CLÁUSULA DÉCIMA PRIMEIRA – DO PREÇO",
        "Pelos serviços a CONTRATANTE paga R$ 450,00 por mês, até o dia 10 do mês seguinte ao da",
        "prestação.",
        "Parágrafo único. O atraso gera multa de 2%.",
        "I – primeira condição;",
        "II – segunda condição.",
        "3. DO FORO",
        "Fica eleito o foro.",
      ].join("\n"),
    ),
  ).toEqual([
    "HEADING: CONTRATO DE PRESTAÇÃO DE SERVIÇOS",
    "TEXT: Pelo presente instrumento, de um lado Empório Serra Azul, com sede em Belo Horizonte, e de outro lado Padaria Dois Irmãos, ajustam o que segue:",
    "CLAUSE: DO PREÇO / Pelos serviços a CONTRATANTE paga R$ 450,00 por mês, até o dia 10 do mês seguinte ao da prestação.",
    " PARAGRAPH: O atraso gera multa de 2%.",
    " ITEM: primeira condição;",
    " ITEM: segunda condição.",
    "CLAUSE: DO FORO / Fica eleito o foro.",
  ]);
});

// A number must follow the word, and without a separator the rest must begin with a capital: "5
// deste" fails on the second condition, "penal" on the first.
it.each([
  ["Cláusula penal de 10% sobre o saldo.", "TEXT: Cláusula penal de 10% sobre o saldo."],
  ["Cláusula 5 deste contrato aplica-se também aqui.", "TEXT: Cláusula 5 deste contrato aplica-se também aqui."],
  ["Parágrafo anterior não vale.", "TEXT: Parágrafo anterior não vale."],
  ["Cláusula 1ª", "CLAUSE: "],
  ["CLÁUSULA VIGÉSIMA SEGUNDA: O prazo é de 12 meses.", "CLAUSE: O prazo é de 12 meses."],
])("words of a sentence are kept: %s", (line, block) => expect(ofText(line)).toEqual([block]));

it("shows marked runs that stand inside each other, and whatever they hold", () => {
  // Stars with spaces around them, as in "2 * 3", have to come out unchanged.
  const html = (text: string) => asHtml(resolve([{ type: "BLOCK_TYPE_TEXT", text }], {}), []);
  expect(html("**Multa (10% + juros)** e ***tudo***, ++uma *linha*++, 2 * 3")).toContain(
    "<b>Multa (10% + juros)</b> e <b><i>tudo</i></b>, <u>uma <i>linha</i></u>, 2 * 3",
  );
});
