/*
 * Follows data through the whole way of printing: values are put into places, blocks become nodes
 * and lines, and these are written as HTML, separated text or a workbook. Small layouts are built
 * with the helpers for tables, and the expected texts are those a reader would see in Portuguese.
 * Further cases cover refused layouts, the recognition of what is to be printed, and amounts in
 * several currencies.
 */
import { describe, expect, it } from "vitest";
import { unzipSync } from "fflate";
import { buildDocument, type Line, type Node } from "./document";
import { writeHtml } from "./shared/html";
import { type Block, type Layout, readLayout } from "./shared/layout";
import { openPrint } from "./shared/print";
import { writeTables, writeWorkbook } from "./shared/sheet";
import { fill, findFormat, unitsOf } from "./shared/values";

describe("places for values", () => {
  // The inner value and the outer one both have a "nome", which shows that the inner one wins,
  // while "org" is found outside.
  const scope = {
    value: {
      nome: "Café",
      total: 1234.5,
      itens: [{ nome: "Pão" }],
      entregue: true,
      venda: { numero: 1234 },
      vazio: null,
      quando: "2026-12-23T15:30:00-03:00",
    },
    outer: { value: { org: { name: "Loja" }, nome: "fora" } },
  };
  // Empty and missing values leave nothing behind, an unknown format is ignored, and braces that
  // hold no place, such as those of a style sheet, stay as written.
  it.each([
    ["{nome} de {org.name}", "Café de Loja"],
    ["{total|moeda}", "R$ 1.234,50"],
    ["{total}", "1.234,5"],
    ["Nº {venda.numero}", "Nº 1234"],
    ["{itens.nome}, {itens.length}", "Pão, 1"],
    ["{entregue}", "Sim"],
    ["[{vazio}{nada|moeda}]", "[]"],
    ["{nome|inexistente}", "Café"],
    ["p { color: red } {nome}", "p { color: red } Café"],
    ["{itens}", ""],
  ])("%s", (text, expected) => expect(fill(text, scope)).toBe(expected));

  // 1.005 and 0.285 lie slightly below these decimals in binary, so plain multiplying and rounding
  // could lose a cent; the expected results round the decimal as it is written.
  it.each([
    ["moeda", 0.285, "R$ 0,29"],
    ["moeda", 1.005, "R$ 1,01"],
    ["moeda", -1.005, "R$ -1,01"],
    ["moeda", "12", "R$ 12,00"],
    ["preco", 0.1275, "R$ 0,1275"],
    ["preco", 12.5, "R$ 12,50"],
    ["numero:3", 2, "2,000"],
    ["quantidade", 0.355, "0,355"],
    ["cpfCnpj", "12345678000195", "12.345.678/0001-95"],
    ["cpfCnpj", "12ABC34501DE35", "12.ABC.345/01DE-35"],
    ["chave", "35261212345678", "3526 1212 3456 78"],
    ["extenso", 247.88, "duzentos e quarenta e sete reais e oitenta e oito centavos"],
    ["data", "2026-01-31", "31/01/2026"],
  ])("%s of %s is %s", (format, value, expected) => expect(findFormat(format)!.write(value)).toBe(expected));

  it("rounds as written on paper", () => {
    // 2.675 with two decimals comes to 268 units. 1e-7 is among the values because JavaScript
    // writes it with an exponent, which a method working on the digits has to cope with.
    expect([unitsOf(1e-7, 2), unitsOf(2.675, 2), unitsOf(-0.004, 2)]).toEqual([0, 268, 0]);
  });
});

/**
 * A table with one text column and one summed money column; the argument overrides members of the
 * table, such as its groups.
 */
const table = (block: Partial<Block["table"]>): Layout => ({
  content: [
    {
      table: {
        rows: "data",
        columns: [
          { title: "Cliente", value: "{nome}" },
          { title: "Valor", value: "{valor|moeda}", total: true },
        ],
        ...block,
      },
    },
  ],
});
/**
 * Expects the table to be the first node of the content, as it is in the layouts built above.
 */
const linesOf = (layout: Layout, data: unknown): Line[] =>
  (buildDocument(layout, data).content[0] as Node & { kind: "table" }).lines;
/**
 * Flattens a line to one text. Of a total, the last cell alone is shown, so the summed column has
 * to stand last.
 */
const written = (line: Line) =>
  line.kind === "row"
    ? line.cells.map(({ text }) => text).join(" ")
    : line.kind === "total"
      ? `${line.text}: ${line.cells.at(-1)?.text}`
      : line.text;

describe("tables", () => {
  it("leave out of the sums what does not count, and still show it", () => {
    const data = [
      { nome: "A", valor: 760 },
      { nome: "B", valor: 670, foraDaSoma: "canceladas" },
      { nome: "C", valor: 67, foraDaSoma: "recusadas" },
    ];
    const linesFor = (rows: object[], groups?: string[]) => linesOf(table({ groups }), rows).map(written);
    // B and C carry a reason for being left out, so 760 remains, and the label names both reasons.
    expect(linesFor(data).at(-1)).toBe("Total, sem canceladas e recusadas: R$ 760,00");
    // The count in brackets includes rows that are left out, though their amounts are not added: B
    // has one row and a sum of zero.
    expect(linesFor(data, ["nome"]).filter((line) => line.startsWith("Total de"))).toEqual([
      "Total de A (1): R$ 760,00",
      "Total de B (1): R$ 0,00",
      "Total de C (1): R$ 0,00",
    ]);
    // Who asks for cancelled records alone wants to know what they come to.
    expect(linesFor(data.slice(1))).toEqual(["B R$ 670,00", "C R$ 67,00", "Total: R$ 737,00"]);
  });

  it("add whole cents: what stands on the paper adds up", () => {
    const data = Array.from({ length: 10 }, () => ({ nome: "A", valor: 0.1 }));
    // Ten times 0.1 added as binary fractions gives slightly less than 1; ten times 10 cents gives
    // exactly 100.
    expect(written(linesOf(table({}), data).at(-1)!)).toBe("Total: R$ 1,00");
    // Each value counts as it is shown.
    expect(written(linesOf(table({}), [{ valor: 0.004 }, { valor: 0.004 }, { valor: 0.004 }]).at(-1)!)).toBe(
      "Total: R$ 0,00",
    );
  });

  it("put rows together by a value, in its order, and total each group", () => {
    const data = [
      { nome: "B", valor: 2, uf: { nome: "SP" } },
      { nome: "A", valor: 1, uf: { nome: "MG" } },
      { nome: "C", valor: 3, uf: { nome: "SP" } },
      { nome: "D", valor: 4 },
    ];
    // MG comes before SP although the data begin with SP, B stays before C within its group, and
    // the row without a state comes last.
    expect(linesOf(table({ groups: ["uf.nome"] }), data).map(written)).toEqual([
      "MG",
      "A R$ 1,00",
      "Total de MG (1): R$ 1,00",
      "SP",
      "B R$ 2,00",
      "C R$ 3,00",
      "Total de SP (2): R$ 5,00",
      "Não informado",
      "D R$ 4,00",
      "Total de Não informado (1): R$ 4,00",
      "Total: R$ 10,00",
    ]);
  });

  // An empty table has this one line and no total.
  it("say that there is nothing", () =>
    expect(linesOf(table({}), []).map(written)).toEqual(["Nenhum registro encontrado."]));
});

it("shows the same lines, total and change on a sheet and on a roll", async () => {
  const content: Block[] = [
    { each: "itens", content: [{ text: "{#}. {nome} {total|moeda}" }] },
    { text: "Total {valorTotal|moeda}" },
    { when: "troco", text: "Troco {troco|moeda}" },
    { when: "desconto", text: "Desconto {desconto|moeda}" },
  ];
  const data = {
    valorTotal: 247.88,
    troco: 2.12,
    desconto: 0,
    itens: [
      { nome: "Café", total: 200 },
      { nome: "Filtro", total: 47.88 },
    ],
  };
  // Everything up to the body tag is cut away, since the head may differ with the size of the
  // page.
  const bodies = await Promise.all(
    (["A4", "80mm"] as const).map(async (size) =>
      (await writeHtml(buildDocument({ page: { size }, content }, data))).replace(/^.*<body>/s, ""),
    ),
  );
  expect(bodies[0]).toBe(bodies[1]);
  // Tags become bars, so the texts can be compared without fixing the markup around them.
  expect(bodies[0]!.replace(/<[^>]+>/g, "|")).toContain(
    "1. Café R$ 200,00||2. Filtro R$ 47,88||Total R$ 247,88||Troco R$ 2,12|",
  );
  // A discount of 0 counts as empty for "when", so its block is not drawn.
  expect(bodies[0]).not.toContain("Desconto");
});

it("an item shows what is its own: the order's discount is not that of each item", () => {
  const order = {
    numero: 7,
    desconto: 41.71,
    itens: [{ nome: "Café" }, { nome: "Chá", desconto: 1 }],
    org: { name: "Loja" },
  };
  const content: Block[] = [
    {
      each: "itens",
      content: [{ text: "{nome} {desconto|moeda} {..numero} {org.name}" }, { when: "desconto", text: "!" }],
    },
  ];
  const texts = buildDocument({ content }, order).content.map((node) => node.kind === "text" && node.text);
  // The first item has no discount and shows an empty place, not the 41.71 of the order.
  // "{..numero}" asks for the outer value openly, and the name of the organisation is found
  // without that.
  expect(texts).toEqual(["Café  7 Loja", "Chá R$ 1,00 7 Loja", "!"]);
});

it("never lets data become markup or a formula", async () => {
  const document = buildDocument(
    table({}),
    [
      { nome: "=1+1", valor: 1 },
      { nome: "<img src=x onerror=alert(1)>", valor: 2.5 },
    ],
    "Vendas",
  );
  expect(await writeHtml(document)).not.toContain("<img");
  // The text file begins with a byte order mark, uses semicolons and decimal commas, and has no
  // line for the total. The apostrophe keeps a spreadsheet from calculating the first name.
  expect(writeTables(document)).toBe("\uFEFFCliente;Valor\r\n'=1+1;1\r\n<img src=x onerror=alert(1)>;2,5\r\n");
  const grouped = buildDocument(
    table({ groups: ["uf"] }),
    [
      { nome: "Ana", valor: 1, uf: "SP" },
      { nome: "Bia", valor: 2, uf: "MG" },
    ],
    "Vendas",
  );
  // Grouped rows get their group as an additional first column, in the order of the groups.
  expect(writeTables(grouped)).toBe("\uFEFFGrupo;Cliente;Valor\r\nMG;Bia;2\r\nSP;Ana;1\r\n");
  const sheet = new TextDecoder().decode(unzipSync(writeWorkbook(document))["xl/worksheets/sheet1.xml"]);
  // In the workbook the name is an inline string, which is not evaluated, so it needs no
  // apostrophe.
  expect(sheet).toContain('<c t="inlineStr" s="0"><is><t xml:space="preserve">=1+1</t>');
  // The total of 1 and 2.5 is stored as a number.
  expect(sheet).toContain("<v>3.5</v>");
});

// The messages count blocks from 1 and name the part concerned, so the place can be found in the
// template.
it.each([
  ["", /JSON válido/],
  ["{}", /"content"/],
  ['{"content":[{}]}', /content\[1\] não diz o que é/],
  ['{"content":[{"columns":[{"table":{"rows":"a"}}]}]}', /columns/],
])("refuses the layout %s and says where", (template, message) => expect(() => readLayout(template)).toThrow(message));

describe("what is to be printed is known by its content", () => {
  const template = JSON.stringify({ content: [{ text: "{numero}" }] });
  const page = "<!doctype html><p>Vale</p>";
  // A finished page is taken as it is, even when a template is given too.
  it("a finished page, also under a key", () =>
    expect(openPrint({ template, data: page })).toEqual({ kind: "page", html: page }));
  it.each([
    ["text", '{"numero":7}'],
    ["an object", { numero: 7 }],
    ["an envelope", { data: { numero: 7 } }],
  ])("%s with the module's layout", (_, data) => {
    // Compares just the members named here; style and the rest of the document are left open.
    expect(openPrint({ template, data })).toMatchObject({ document: { content: [{ text: "7" }] } });
  });
  it("data that bring their layout", () =>
    expect(openPrint({ data: { template, numero: 8 } })).toMatchObject({ document: { content: [{ text: "8" }] } }));
  it("the layout of data names the company's brand", () =>
    expect(
      openPrint({ data: { template: { content: [{ text: "Gerado por Orbiva" }] } }, brand: { systemName: "Marca A" } }),
    ).toMatchObject({ document: { content: [{ text: "Gerado por Marca A" }] } }));
  // Without a layout from either side there is nothing to print, and the answer is undefined
  // rather than an error.
  it("data without any", () => expect(openPrint({ data: { numero: 8 } })).toBeUndefined());
  it("a page with places, whose values are escaped and filled once", () => {
    const html = "<ul>{#itens}<li>{nome}</li>{/itens}{^itens}vazio{/itens}</ul>{segredo}";
    const data = { itens: [{ nome: "<b>" }, { nome: "{segredo}" }], segredo: "x" };
    // The name "{segredo}" comes from the data and stays as text, while the same place in the
    // template becomes "x". A second pass over the result would fill both.
    expect(openPrint({ template: html, data })).toEqual({
      kind: "page",
      html: "<ul><li>&lt;b&gt;</li><li>{segredo}</li></ul>x",
    });
  });
});

describe("amounts in other currencies", () => {
  // One amount in reais, one in dollars with a rate, and one in dollars without.
  const rows = [
    { valor: 350.9 },
    { valor: 1453.15, tipoMoeda: "USD", cotacaoMoeda: 5.4321 },
    { valor: 10, tipoMoeda: "USD" },
  ];
  const layout: Layout = {
    content: [{ table: { rows: "data", columns: [{ title: "Valor", value: "{valor|moeda}", total: true }] } }],
  };
  const texts = (data: object[]) =>
    buildDocument(layout, { data }).content.flatMap((node) =>
      node.kind === "table" ? node.lines.flatMap((line) => (line.kind === "group" ? [] : line.cells[0]!.text)) : [],
    );

  it("are written in the currency of their record, and come to reais in totals", () => {
    // 1453.15 at 5.4321 is about 7893.66; with 350.90 this makes 8244.56.
    expect(texts(rows.slice(0, 2))).toEqual(["R$ 350,90", "$ 1.453,15", "R$ 8.244,56"]);
    // The ten dollars without a rate cannot be converted and stand behind the sum.
    expect(texts(rows).at(-1)).toBe("R$ 8.244,56 + $ 10,00");
    // With a single currency nothing is converted, so the missing rate does not matter: 1453.15 +
    // 10.
    expect(texts(rows.slice(1)).at(-1)).toBe("$ 1.463,15");
    expect(fill("{valor|extenso}", { value: rows[2] })).toBe("dez dólares");
  });

  it("say in files what they are in", () => {
    // The files keep amounts as recorded and add a column for the currency, since the bare number
    // does not tell it.
    const lines = writeTables(buildDocument(layout, { data: rows })).split("\r\n");
    expect(lines.slice(0, 3).map((line) => line.replace(/^\uFEFF/, ""))).toEqual([
      "Valor;Moeda",
      "350,9;BRL",
      "1453,15;USD",
    ]);
  });
});
