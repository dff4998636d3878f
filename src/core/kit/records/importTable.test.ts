import { strToU8, zipSync } from "fflate";
import { describe, expect, it } from "vitest";
import { matchColumns, readLines, tableColumns, type TableColumn } from "@/core/fields/table";
import { parseCsvText } from "@/core/format/csv";
import { writeSheet } from "@/core/format/workbook";
import { partsOf, partText, readFileRows, readRefusal } from "./importTable";

type Product = {
  nome?: string;
  preco?: number;
  validade?: string;
  ativo?: boolean;
  linha?: string;
  lotes?: { codigo?: string }[];
};

const columns: TableColumn<Product>[] = tableColumns(
  {
    nome: { caption: "Descrição" },
    preco: { caption: "Preço", type: "currency" },
    validade: { caption: "Validade", type: "date" },
    ativo: { caption: "Ativo", type: "boolean" },
    linha: {
      caption: "Linha",
      options: [
        { value: "A", label: "Própria" },
        { value: "B", label: "Revenda" },
      ],
    },
    "lotes[*].codigo": { caption: "Lote" },
  },
  {
    nome: { required: true, aliases: ["Produto"] },
    preco: {},
    validade: {},
    ativo: {},
    linha: {},
    "lotes[*].codigo": {},
  },
);

const read = (text: string) => {
  const [captions = [], ...rows] = parseCsvText(text);
  return readLines(rows, matchColumns(captions, columns));
};

describe("a table", () => {
  it("is read whatever the case, accents and order of its captions; wrong lines say what is wrong", () => {
    const lines = read(
      'PRECO;;produto;Validade;ativo;LINHA;Lote\n1.234,56;x;Cano 3/4";31/12/24 00:00:00;Sim;revenda;7\n2;;;;;;\n\ndois;;Pão;31/02/2024;talvez;C;',
    );
    expect(lines).toEqual([
      {
        line: 2,
        record: {
          nome: 'Cano 3/4"',
          preco: 1234.56,
          validade: "2024-12-31T03:00:00.000Z",
          ativo: true,
          linha: "B",
          lotes: [{ codigo: "7" }],
        },
        problems: [],
      },
      { line: 3, record: { preco: 2 }, problems: ["falta preencher Descrição"] },
      {
        line: 5,
        record: { nome: "Pão" },
        problems: [
          'Preço: "dois" não é um número',
          'Validade: "31/02/2024" não é uma data',
          'Ativo: "talvez" não é sim ou não',
          'Linha: "C" não é uma das opções (Própria, Revenda)',
        ],
      },
    ]);
  });

  it.each([
    ["Vlr. Preço (R$);Cód Lote;Lote", [undefined, undefined, "lotes[*].codigo"]],
    ["Pr. (R$);Descr.;PRODUTO", ["preco", undefined, "nome"]],
    ["Descr.;Dt. de Validade;validade", ["nome", undefined, "validade"]],
    ["Produto;Preço (%);Preço (R$)", ["nome", undefined, "preco"]],
  ])("knows the headings of other programs: %s", (captions, keys) => {
    expect(matchColumns(captions.split(";"), columns).map((column) => column?.key)).toEqual(keys);
  });

  it("takes the sum below its lines for no record", () => {
    const lines = read("Produto;Preço\nTotal Flex 5 L;30\nTOTAL;R$ -\nTotal de itens:;60\n;\n");
    expect(lines.map(({ record, problems }) => [record.preco, problems.length])).toEqual([
      [30, 0],
      [undefined, 0],
      [60, 1],
    ]);
  });

  it("takes the description for the name where nothing else is called so", () => {
    const goods = tableColumns(
      { nome: { caption: "Nome" }, texto: { caption: "Descrição" } },
      { nome: { required: true, aliases: ["Descrição"] }, texto: {} },
    );
    const keysOf = (...captions: string[]) => matchColumns(captions, goods).map((column) => column?.key);
    expect([keysOf("Descrição", "Nome"), keysOf("Cód.", "Descr.")]).toEqual([
      ["texto", "nome"],
      [undefined, "nome"],
    ]);
  });

  it("travels in parts in which each line keeps its place, and what belongs together stays together", () => {
    const text = [
      "Lote;Cor;Produto",
      ...Array.from(
        { length: 1200 },
        (_, index) => `${index < 499 ? index : index < 503 ? "x" : index};azul;"=P;${index}"`,
      ),
    ].join("\n");
    const [captions = [], ...rows] = parseCsvText(text);
    const found = matchColumns(captions, columns);
    const lines = readLines(rows, found);
    const parts = partsOf(lines, (record) => (record as Product).lotes?.[0]?.codigo);
    expect(parts.map((part) => part.length)).toEqual([503, 500, 197]);
    expect(read(partText(parts[1]!, found, (line) => rows[line - 2]!))).toEqual(parts[1]);
    const ends = [lines[0]!.record, lines.at(-1)!.record];
    expect(
      partsOf(lines, (record) => ends.includes(record))[0]!
        .map(({ line }) => line)
        .slice(-2),
    ).toEqual([500, 1201]);
  });
});

it.each([
  [new TextEncoder().encode("ação;1")],
  [new Uint8Array([0x61, 0xe7, 0xe3, 0x6f, 0x3b, 0x31])],
  [new Uint8Array([0xff, 0xfe, ...[..."ação;1"].flatMap((letter) => [letter.charCodeAt(0), 0])])],
])("reads the encodings in which spreadsheets save", async (bytes) => {
  expect(await readFileRows(new Blob([bytes]))).toEqual([["ação", "1"]]);
});

it("reads a workbook as people see it: dates, percents, long codes, and lines at their numbers", async () => {
  const sheet =
    '<worksheet><sheetData><row r="1"><c r="A1" t="s"><v>0</v></c><c r="C1" t="inlineStr"><is><t>B &amp; C</t></is></c></row>' +
    '<row r="3"><c r="A3" s="1"><v>45657</v></c><c r="B3" s="2"><v>0.07</v></c><c r="C3"><v>7.891234567895E12</v></c><c r="D3"/><c r="E3" t="b"><v>1</v></c><c r="F3"><v>0.30000000000000004</v></c><c r="G3" s="3"><v>7</v></c></row></sheetData></worksheet>';
  const book = zipSync({
    "xl/workbook.xml": strToU8(
      '<workbook xmlns:r="x"><sheets><sheet name="O" sheetId="1" state="hidden" r:id="r1"/><sheet name="A" sheetId="2" r:id="r2"/></sheets></workbook>',
    ),
    "xl/_rels/workbook.xml.rels": strToU8(
      '<Relationships><Relationship Id="r1" Target="worksheets/sheet1.xml"/><Relationship Id="r2" Target="/xl/worksheets/sheet2.xml"/></Relationships>',
    ),
    "xl/worksheets/sheet2.xml": strToU8(sheet),
    "xl/sharedStrings.xml": strToU8("<sst><si><r><t>Na</t></r><r><t>sceu</t></r></si></sst>"),
    "xl/styles.xml": strToU8(
      '<styleSheet><numFmts><numFmt numFmtId="170" formatCode="dd/mm/yyyy;@"/><numFmt numFmtId="171" formatCode="000"/></numFmts><cellStyleXfs><xf/></cellStyleXfs><cellXfs><xf numFmtId="0"/><xf numFmtId="170"/><xf numFmtId="9"/><xf numFmtId="171"/></cellXfs></styleSheet>',
    ),
  });
  expect(await readFileRows(new Blob([book as Uint8Array<ArrayBuffer>]))).toEqual([
    ["Nasceu", "", "B & C"],
    [],
    ["31/12/2024", "7%", "7891234567895", "", "Sim", "0,3", "007"],
  ]);
});

it("reads the workbooks that the system writes", async () => {
  const lines = [
    { cells: [{ text: "CPF" }, { text: "Preço" }], bold: true },
    { cells: [{ text: "00000000191" }, { number: 1234.5678, decimals: 4 }] },
  ];
  const rows = await readFileRows(new Blob([writeSheet({ name: "A & B", lines })]));
  expect(rows).toEqual([
    ["CPF", "Preço"],
    ["00000000191", "1234,5678"],
  ]);
});

it("reads what servers say about a line", () => {
  expect([readRefusal("Linha 12 (Ana): Falta o nome."), readRefusal("Linha 3: X"), readRefusal("Sem arquivo")]).toEqual(
    [{ line: 12, message: "Ana: Falta o nome." }, { line: 3, message: "X" }, { message: "Sem arquivo" }],
  );
});
