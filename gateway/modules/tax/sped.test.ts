/*
 * Drives the tax rules through their routes, against a store that is made anew for each case and
 * holds two companies. Most cases put notes or freights straight into the store through the shared
 * context, then create a month and generate it as the company's admin. The file is downloaded
 * again and read as lines split at the pipes, so the expectations are about what an accountant
 * would receive. Where a credit passes on, the months have to be generated in order, since each
 * one reads the stored result of the month before.
 */
import "../../core/zone.ts";
import { afterEach, beforeEach, expect, it } from "vitest";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { CteSchema, type CteJson } from "#schema/cte/cte_pb.js";
import { FileSchema } from "#schema/filemanager/filemanager_pb.js";
import { NfseSchema } from "#schema/nfse/nfse_pb.js";
import { NfeSchema, type NfeJson } from "#schema/nfe/nfe_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import type { ArquivoJson, ListSpedResponseJson } from "#schema/parceiro/parceiro_pb.js";
import {
  SpedFiscalSchema,
  type GeraResponseJson,
  type ListSituacaoCarteiraResponseJson,
  type SpedFiscalJson,
} from "#schema/spedfiscal/spedfiscal_pb.js";
import { today } from "../../../src/core/money/days.ts";
import { STATE } from "../../../src/modules/transport/shared/ladingCodes.ts";
import { Context } from "../../core/context.ts";
import { makeTestCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import "../files/filemanager.rules.ts";
import "../partner/partner.rules.ts";
import { keepNote } from "../nfe/shared/notes.ts";
import { keepXml } from "../nfe/shared/xmlFiles.ts";
import { saveAccountant } from "../partner/shared/followed.ts";
import "./dashboard.rules.ts";
import "./sped.rules.ts";

/**
 * Static imports run before this line, so the rule modules above have been loaded by the time the
 * routes are.
 */
const { findRoute } = await import("../../core/routes.ts");
let shops: TestCompanies;
let context: Context;

beforeEach(() => {
  // The pipe in the name is deliberate: it also separates the fields of the file, and the first
  // case expects a space in its place. MG is the home state against which later cases set SP and
  // RJ.
  shops = makeTestCompanies(
    [
      { id: "loja", name: "Loja | do Centro", cpfCnpj: "12345678000195", endUf: "MG", ie: "0623079040081" },
      { id: "outra", name: "Outra" },
    ],
    findRoute,
  );
  // Shares the store with the calls made through shops, so what a case writes here is seen by the
  // rules, and what they save can be read back here.
  context = new Context(shops.store, { orgId: "loja" });
});
afterEach(() => shops.close());

const call = <T>(verb: string, path: string, body: object = {}) =>
  shops.call<T>(shops.as("loja.admin"), verb, path, body);
const create = async (competencia: string) =>
  (await call<{ spedFiscal: SpedFiscalJson }>("POST", "/sped-fiscal", { spedFiscal: { competencia } })).spedFiscal;
const generate = ({ id }: SpedFiscalJson) => call<GeraResponseJson>("POST", `/sped-fiscal/${id}/gera`);
/**
 * Decoded as latin1 because gera encodes the text that way. Read as UTF-8, names such as Ipê would
 * come out broken.
 */
const textOf = async ({ arquivoFilePath }: SpedFiscalJson = {}) =>
  Buffer.from(
    (await call<{ data: string }>("GET", "/filemanager/download", { path: arquivoFilePath })).data,
    "base64",
  ).toString("latin1");

/**
 * An authorised sale of 100 with 18 of ICMS. The members in more replace whole top-level members:
 * a case that passes its own produtos still has total 100 and valorIcms 18 unless it changes these
 * too. The time of issue is already 1 December in UTC, so a month cut by UTC instead of local time
 * would lose the note.
 */
const sale = (numero: number, more: NfeJson = {}): NfeJson => ({
  tipo: "nfe",
  situacao: "AUTORIZADA",
  tipoOperacao: "s",
  serie: 1,
  numero,
  dataHoraEmissao: "2026-11-30T23:30:00-03:00",
  total: 100,
  subtotal: 100,
  valorIcms: 18,
  valorIcmsBc: 100,
  pessoa: { nome: "Ipê Comércio", cpfCnpj: "98765432000198" },
  produtos: [
    {
      cfop: "5102",
      total: 100,
      subtotal: 100,
      impostos: { icms: { cst: "00", aliquota: 18, baseValor: 100, valor: 18 } },
    },
  ],
  ...more,
});

it("writes the notes of a month into a file whose own counts are right", async () => {
  const notes = context.records(NfeSchema);
  // Of these notes 3002 are booked: the 3000 sales, the cancelled one and the purchase. The draft
  // stays out, and so does the sale issued ten minutes into December.
  context.transaction(() => {
    for (let numero = 1; numero <= 3000; numero++) notes.create(sale(numero));
    notes.create(sale(3001, { situacao: "CANCELADA" }));
    notes.create(sale(3002, { situacao: "DIGITADA" }));
    notes.create(sale(3003, { dataHoraEmissao: "2026-12-01T00:10:00-03:00" }));
    notes.create(
      sale(9, {
        tipo: "nfeentrada",
        situacao: "ACEITA",
        entradaDataHoraAceiteRejeicao: "2026-11-10T12:00:00-03:00",
        produtos: [
          {
            codigo: "A1",
            produtoNomeNfe: "Café",
            cfop: "6102",
            subtotal: 50,
            un: "kg",
            impostos: { icms: { aliquota: 12, baseValor: 50, valor: 6 } },
          },
        ],
      }),
    );
  });
  const record = await create("2026-11");
  const { spedFiscal, avisos } = await generate(record);
  const text = await textOf(spedFiscal);
  const lines = text.trimEnd().split("\r\n");
  // The closing record gives the number of lines in the whole file, its own included.
  expect(lines.at(-1)).toBe(`|9999|${lines.length}|`);
  expect(spedFiscal).toMatchObject({ quantidadeNotas: 3002, quantidadeLinhas: lines.length });
  expect(lines[0]).toContain("|01112026|30112026|Loja   do Centro|12345678000195|");

  // Each line begins with a pipe, so the first part of the split is empty and the kind of record
  // is the second.
  const kinds = lines.map((line) => line.split("|")[1]!);
  const count = (kind: string) => kinds.filter((other) => other === kind).length;
  // A 9900 record names a kind and how often it occurs. The kind stands on both sides of the
  // comparison so that a failure shows which count is wrong.
  for (const [, , kind, told] of lines.filter((line) => line.startsWith("|9900|")).map((line) => line.split("|")))
    expect([kind, Number(told)]).toEqual([kind, count(kind!)]);
  // The closing record of a block counts itself, which works here because its own kind begins with
  // the letter or digit of the block too.
  for (const block of "0BCDEGHK1") {
    const own = kinds.filter((kind) => kind.startsWith(block));
    expect(lines).toContain(`|${block}990|${own.length}|`);
  }
  // 3000 × 18,00 − 6,00
  expect(lines.find((line) => line.startsWith("|E110|"))).toContain("|54000,00|0,00|0,00|0,00|6,00|");
  expect(avisos!.join()).toContain("Café");

  // Once more: the new file takes the place of the old one.
  await generate(record);
  // The month was generated twice, yet one stored file is left, because gera removes the old one
  // when it saves the path of the new one.
  expect(context.records(FileSchema).count()).toBe(1);
});

it("books what a note comes to without the ICMS of which it relieves its buyer", async () => {
  const produtos = [
    { cfop: "5102", total: 100, subtotal: 100, impostos: { icms: { cst: "40", desoneracaoValor: 18 } } },
  ];
  // The goods are worth 100 and the buyer is relieved of 18, so the note comes to 82. That is the
  // amount expected under CST 040, with a rate of zero.
  context.records(NfeSchema).create(sale(1, { total: 82, valorIcmsDesoneracao: 18, produtos }));
  const text = await textOf((await generate(await create("2026-11"))).spedFiscal);
  expect(text).toContain("|C190|040|5102|0,00|82,00|");
});

it("owes the ICMS of a consumer note once, though a full note replaces it", async () => {
  const notes = context.records(NfeSchema);
  // The full note carries 12 of ICMS and 6 for the state of destination. Neither may be owed,
  // because the consumer note has already been charged 18 for the same goods.
  const icms = { cst: "00", aliquota: 12, baseValor: 100, valor: 12, interestadualValorDestino: 6 };
  const produtos = [{ cfop: "6929", total: 100, subtotal: 100, impostos: { icms } }];
  notes.create(sale(1, { tipo: "nfce" }));
  notes.create(sale(1, { reimpressao: true, pessoa: { nome: "Ipê", cpfCnpj: "52998224725", endUf: "SP" }, produtos }));
  const text = await textOf((await generate(await create("2026-11"))).spedFiscal);
  expect(text).toContain("|C190|000|5102|18,00|100,00|100,00|18,00|");
  // The replacing note keeps its value of 100 in the books but has neither base nor tax. E110
  // therefore starts with 18,00 and not 30,00, and SP gets no record of its own.
  expect(text).toContain("|C190|090|6929|0,00|100,00|0,00|0,00|");
  expect(text).toContain("|E110|18,00|");
  expect(text).not.toContain("|E300|SP|");
});

it("tells what each state gets beyond the company's own ICMS, and calls goods by the company's codes", async () => {
  const notes = context.records(NfeSchema);
  // Builds a note whose goods carry just the given taxes, with the state of the other party as the
  // point that varies.
  const taxed = (uf: string, icms: object, more: NfeJson = {}) =>
    sale(1, {
      pessoa: { nome: "Ipê", cpfCnpj: "98765432000198", endUf: uf },
      produtos: [{ cfop: "6108", subtotal: 100, total: 100, impostos: { icms } }],
      ...more,
    });
  // With a produtoId the goods are linked to a product of the company and bear the code 102;
  // without one they are called Vassoura and bear 500. Both differences are checked at the end of
  // the case.
  const bought = (codigo: string, produtoId: string, cpfCnpj: string) =>
    sale(9, {
      tipo: "nfeentrada",
      situacao: "ACEITA",
      pessoa: { nome: "F", cpfCnpj },
      entradaDataHoraAceiteRejeicao: "2026-11-10T12:00:00-03:00",
      produtos: [
        {
          codigo,
          produtoId,
          produtoNomeNfe: produtoId || "Vassoura",
          cfop: "5102",
          subtotal: 50,
          impostos: { icms: { cst: produtoId ? "102" : "500" } },
        },
      ],
    });
  context.records(ProdutoSchema).create({ nome: "Café", codigoProduto: "7" }, "cafe");
  context.transaction(() => {
    // SP is charged 60 and gets 10 back through the incoming note, which leaves 50, with the 2 of
    // interestadualFcpValor owed separately. MG is the company's own state and gets just the 16.60
    // of withheld tax.
    notes.create(taxed("SP", { interestadualValorDestino: 60, interestadualFcpValor: 2 }));
    notes.create(taxed("SP", { interestadualValorDestino: 10 }, { tipoOperacao: "e" }));
    notes.create(taxed("MG", { stValor: 16.6 }));
    // Three purchases share the supplier's code 001. One is linked to the company's product, and
    // the other two come from different suppliers, so the bare code would mix up unlike goods.
    for (const [code, id, supplier] of [
      ["001", "cafe", "98765432000198"],
      ["001", "", "98765432000198"],
      ["001", "", "45723174000110"],
    ] as const)
      notes.create(bought(code, id, supplier));
  });
  const lines = (await textOf((await generate(await create("2026-11"))).spedFiscal)).split("\r\n");
  // Removing "0,00" blanks the zero fields, but it also eats the end of round amounts: 60,00
  // becomes 6, 10,00 becomes 1 and 50,00 becomes 5. The E310 line thus reads 60 less 10, leaving
  // 50. Amounts such as 2,00 and 16,60 are left whole.
  expect(
    lines.filter((line) => /^\|(C101|E2..|E3..)\|/.test(line)).map((line) => line.replaceAll("0,00", "").slice(1, -1)),
  ).toEqual([
    "C101|2,00|6|",
    "C101||1|",
    "E200|MG|01112026|30112026",
    "E210|1||||||16,60|||16,60||16,60||",
    "E250|002|16,60|08122026||||||112026",
    "E300|SP|01112026|30112026",
    "E310|1||6||1||5||5||||2,00||||2,00||2,00||",
    "E316|000|5|08122026||||||112026",
    "E316|006|2,00|08122026||||||112026",
  ]);
  // An incoming note belongs to the month in which it was accepted. These keep the November time
  // of issue from sale and still have to stand in the file of August.
  const taken = (cst: string, cfop: string) =>
    notes.create(
      sale(20, {
        tipo: "nfeentrada",
        situacao: "ACEITA",
        entradaDataHoraAceiteRejeicao: "2026-08-10T12:00:00-03:00",
        produtos: [{ cfop, subtotal: 100, impostos: { icms: { cst, aliquota: 18, baseValor: 100, valor: 18 } } }],
      }),
    );
  // Of these only goods to be sold again give a credit, where no later seller owes the tax.
  context.transaction(() =>
    (
      [
        ["00", "1102"],
        ["10", "1403"],
        ["00", "1556"],
      ] as const
    ).forEach(([cst, cfop]) => taken(cst, cfop)),
  );
  const august = (await textOf((await generate(await create("2026-08"))).spedFiscal)).split("\r\n");
  // Part 22 of a C100 line is the ICMS of the note, and part 6 of E110 is the sum of the credits.
  // Each purchase shows 18 of tax, yet just the one under CFOP 1102 keeps it, so the total is 18
  // and not 54.
  expect(
    august.filter((line) => /^\|(C100|E110)/.test(line)).map((line) => line.split("|")[line.startsWith("|C") ? 22 : 6]),
  ).toEqual(["18,00", "0,00", "0,00", "18,00"]);

  // What a customer gives back with a note of his own takes back what its sale was charged.
  notes.create(
    taxed(
      "MG",
      { cst: "10", aliquota: 18, baseValor: 67.1, valor: 12.08, stValor: 4.83 },
      {
        tipo: "nfeentrada",
        situacao: "ACEITA",
        naturezaOperacao: "Devolução de venda",
        entradaDataHoraAceiteRejeicao: "2026-07-10T12:00:00-03:00",
      },
    ),
  );
  const july = (await textOf((await generate(await create("2026-07"))).spedFiscal)).split("\r\n");
  // The returned 12.08 (18% of 67.10) and the 4.83 of withheld tax each appear twice: once as what
  // came back in July, and once as the credit that is left, since the month has no sales to set
  // them against.
  expect(july.filter((line) => /^\|E[12]10/.test(line)).map((line) => line.replaceAll("0,00", ""))).toEqual([
    "|E110|||||12,08||||||||12,08||",
    "|E210|1||4,83||||||||||4,83||",
  ]);

  // Bought from companies of the Simples.
  expect(lines.filter((line) => line.startsWith("|C170|")).map((line) => line.split("|")[10])).toEqual([
    "090",
    "060",
    "060",
  ]);
  // The linked goods go by the company's own code 7. The others get the supplier's CNPJ in front
  // of 001, which keeps the two apart.
  expect(lines.filter((line) => line.startsWith("|0200|")).map((line) => line.split("|")[2])).toEqual([
    "7",
    "98765432000198-001",
    "45723174000110-001",
  ]);
});

it("takes no credit of withheld taxes that entered before the company left the Simples, and owes none for goods that go back", async () => {
  const notes = context.records(NfeSchema);
  // Shared by the incoming notes. Their entradaIcmsCst is the code under which the company entered
  // the goods, and it may differ from the supplier's cst.
  const entered = {
    tipo: "nfeentrada",
    situacao: "ACEITA",
    entradaDataHoraAceiteRejeicao: "2026-11-10T12:00:00-03:00",
  };
  // With 12.60 of withheld tax on top of goods worth 100, a line comes to 112.60, the value that
  // the table below shows for the notes using it.
  const charged = { aliquota: 18, baseValor: 100, valor: 18, stBaseValor: 170, stValor: 12.6 };
  const goods = (cfop: string, icms: object, more = {}) => [
    { cfop, subtotal: 100, total: 100, impostos: { icms }, ...more },
  ];
  context.transaction(() => {
    // Entered under 500, so the 18 on the supplier's note gives no credit. The next note was
    // entered under 102 and does give its 18, since no tax was withheld on it.
    notes.create(
      sale(1, { ...entered, produtos: goods("1403", { cst: "10", ...charged }, { entradaIcmsCst: "500" }) }),
    );
    notes.create(
      sale(2, {
        ...entered,
        produtos: goods("1102", { cst: "00", aliquota: 18, baseValor: 100, valor: 18 }, { entradaIcmsCst: "102" }),
      }),
    );
    // The supplier is in the Simples, and passes on what he has paid.
    const passedOn = { cst: "101", creditoAliquota: 1.25, creditoValor: 1.25 };
    // The same 1.25 is passed on twice. It becomes a credit for goods to be sold again (1102), but
    // not for those under CFOP 1556, which is for the company's own use.
    notes.create(sale(9, { ...entered, produtos: goods("1102", passedOn, { entradaIcmsCst: "00" }) }));
    notes.create(sale(10, { ...entered, produtos: goods("1556", passedOn, { entradaIcmsCst: "00" }) }));
    // A part that its maker has replaced under guarantee.
    notes.create(sale(8, { ...entered, produtos: goods("1949", { cst: "10", ...charged }, { entradaIcmsCst: "90" }) }));
    // Gasoline from its producer, and ethanol.
    for (const [number, cst] of ["02", "60"].entries())
      notes.create(sale(6 + number, { ...entered, produtos: goods("1652", { cst }, { entradaIcmsCst: "61" }) }));
    // Goods that go back to the supplier bear 18 of ICMS and 12.60 of withheld tax, and neither
    // may show up as owed.
    notes.create(sale(3, { finalidadeEmissao: "dev", produtos: goods("5411", { cst: "900", ...charged }) }));
    notes.create(sale(4, { produtos: goods("5405", { cst: "500" }) }));
    notes.create(sale(5));
  });
  const lines = (await textOf((await generate(await create("2026-11"))).spedFiscal)).split("\r\n");
  // Parts 2 to 7 are CST, CFOP, rate, value, base and ICMS. The ten notes give ten rows, and the
  // rows are sorted so that their order in the file does not matter.
  expect(
    lines
      .filter((line) => line.startsWith("|C190|"))
      .map((line) => line.split("|").slice(2, 8).join(" "))
      .toSorted(),
  ).toEqual([
    "000 1102 18,00 100,00 100,00 18,00",
    "000 5102 18,00 100,00 100,00 18,00",
    "060 1403 0,00 112,60 0,00 0,00",
    "060 1652 0,00 100,00 0,00 0,00",
    "060 1949 0,00 112,60 0,00 0,00",
    "060 5405 0,00 100,00 0,00 0,00",
    "061 1652 0,00 100,00 0,00 0,00",
    "090 1102 1,25 100,00 100,00 1,25",
    "090 1556 0,00 100,00 0,00 0,00",
    "090 5411 0,00 112,60 0,00 0,00",
  ]);
  // Owed are the 18 of the plain sale (note 5). The credits are 18 from note 2 and 1.25 from note
  // 9, together 19.25.
  expect(lines.find((line) => line.startsWith("|E110|"))).toMatch(/^\|E110\|18,00\|0,00\|0,00\|0,00\|19,25\|/);
  // No record of withheld tax may appear at all, neither for the purchases nor for the goods sent
  // back.
  expect(lines.filter((line) => line.startsWith("|E2"))).toEqual([]);
});

it("what returns have left of withheld taxes and rate differences goes on to the next month", async () => {
  // Each note moves goods to or from RJ with the given withheld tax and a rate difference of 8. An
  // "e" brings them back and leaves a credit, while an "s" is a sale that owes both.
  const moved = (month: string, tipoOperacao: string, stValor: number) =>
    context.records(NfeSchema).create(
      sale(1, {
        ...{ tipoOperacao, dataHoraEmissao: `${month}-10T12:00:00-03:00`, pessoa: { nome: "Ipê", endUf: "RJ" } },
        produtos: [{ cfop: "6403", total: 100, impostos: { icms: { stValor, interestadualValorDestino: 8 } } }],
      }),
    );
  moved("2026-02", "e", 135.2);
  moved("2026-04", "s", 181.2);
  // Generates the month as well as reading it, so each call also stores the credit on which the
  // next month builds.
  const ofStates = async (month: string) =>
    (await textOf((await generate(await create(month))).spedFiscal))
      .split("\r\n")
      .filter((line) => /^\|E(21|31)0\|/.test(line))
      .map((line) => line.replaceAll("0,00", ""));
  // Its lines are not checked, but the call cannot go: March takes its opening credit from the
  // stored result of February.
  await ofStates("2026-02");
  // March has no movement, and still has to hand on the 135.20 and the 8.00 untouched. Without
  // these records April would start from zero.
  expect(await ofStates("2026-03")).toEqual([
    "|E210|0|135,20|||||||||||135,20||",
    "|E310|0|8,00||||||||8,00||||||||||||",
  ]);
  // April owes 181.20 and has 135.20 from before, so 46.00 is left to pay. The rate difference of
  // 8 is met in full by the 8 carried over, and nothing remains on either side.
  expect(await ofStates("2026-04")).toEqual([
    "|E210|1|135,20|||||181,20|||46,00||46,00|||",
    "|E310|1|8,00|8,00|||||||||||||||||||",
  ]);
});

it("tells of what was bought elsewhere for own use, and of notes that complement others", async () => {
  const notes = context.records(NfeSchema);
  const produtos = [{ cfop: "2556", subtotal: 200, total: 200, impostos: { icms: { cst: "00", valor: 24 } } }];
  const entradaDataHoraAceiteRejeicao = "2026-10-10T12:00:00-03:00";
  notes.create(sale(1, { tipo: "nfeentrada", situacao: "ACEITA", entradaDataHoraAceiteRejeicao, produtos }));
  notes.create(sale(2, { finalidadeEmissao: "com", dataHoraEmissao: entradaDataHoraAceiteRejeicao }));
  const { spedFiscal, avisos } = await generate(await create("2026-10"));
  // The amount is matched with \s because the space after R$ may be a non-breaking one.
  expect(avisos!.join()).toMatch(/para uso próprio: R\$\s200,00/);
  const heads = (await textOf(spedFiscal)).split("\r\n").filter((line) => line.startsWith("|C100|"));
  // Part 6 is the situation of the document: 00 for a regular note, 06 for the one that
  // complements another.
  expect(heads.map((line) => line.split("|")[6]).toSorted()).toEqual(["00", "06"]);
});

it("a month has the regime under which its notes were issued, whatever the company has by now", async () => {
  const chave = "31261112345678000195550010000000011000000017";
  const notes = context.records(NfeSchema);
  notes.create(sale(1, { chave }));
  // The kept XML says CRT 3, the normal regime, while the settings below say Simples. For November
  // the XML has to win, because it shows how the note was issued.
  keepXml(context.store, "loja", "authorised", chave, "<NFe><CRT>3</CRT></NFe>");
  notes.create(sale(2, { tipo: "nfeentrada", situacao: "ACEITA", entradaDataHoraAceiteRejeicao: "2026-11-10T12:00Z" }));
  context.records(ConfigSchema).create({ nome: "Loja", dfe: { regimeTributario: "SIMPLES" } }, "loja");
  const { spedFiscal, avisos } = await generate(await create("2026-11"));
  // The sale owes 18 and the purchase gives 18 of credit. Under the present setting of the company
  // neither would be expected.
  expect(await textOf(spedFiscal)).toMatch(/\|E110\|18,00\|0,00\|0,00\|0,00\|18,00\|/);
  expect(avisos!.join()).not.toContain("Simples");
  expect(avisos!.join()).toContain(
    "primeiro mês em que a empresa apura o ICMS: o arquivo entrega também o inventário de 31/10/2026",
  );
  // December has no notes that could show another regime, so the setting counts and the warning
  // about the Simples appears.
  expect((await generate(await create("2026-12"))).avisos!.join()).toContain("Simples");
});

it("a carrier's freights stand in its month, and owe what they charge", async () => {
  const chave = "31261112345678000195570010000000081000000083";
  const payer = { nome: "Ipê Comércio", documento: "98765432000198", cidadeCodigo: 3106200, uf: "MG" };
  // A freight of 1000 with 12% ICMS, which is 120, from a town in MG to one in SP. As with the
  // notes, its time of issue is already December in UTC and must still be booked on 30 November.
  const freight = {
    situacao: STATE.authorised,
    serie: 1,
    numero: 8,
    chave,
    dataEmissao: "2026-11-30T23:30:00-03:00",
    cfop: "6353",
    valorPrestacao: 1000,
    icmsCst: "00",
    icmsPIcms: 12,
    icmsVBc: 1000,
    icmsVIcms: 120,
    ufInicio: "MG",
    municipioInicioCodigo: 3106200,
    municipioFimCodigo: 3550308,
    tomador: { servico: "TOMADOR_SERVICO_REMETENTE", ...payer },
    remetente: payer,
  } satisfies CteJson;
  const freights = context.records(CteSchema);
  freights.create(freight);
  // The variants keep icmsVIcms at 120, so a zero in the books comes from the rules and not from
  // the data. The cancelled freight keeps its number with empty fields, and the rejected one does
  // not appear at all.
  freights.create({ ...freight, numero: 9, icmsCst: "60" });
  freights.create({ ...freight, numero: 10, situacao: STATE.cancelled });
  freights.create({ ...freight, numero: 11, situacao: STATE.rejected });
  // It brings refused goods home: the state in which it began gets its tax.
  freights.create({ ...freight, numero: 12, ufInicio: "SP", municipioInicioCodigo: 3550308 });
  const { spedFiscal, avisos } = await generate(await create("2026-11"));
  const lines = (await textOf(spedFiscal)).split("\r\n").filter((line) => /^\|(0150|D1|E110)/.test(line));
  // Cutting two of the four pipes leaves the empty fields that stand between the amounts and the
  // two town codes in each full D100 line.
  const place = "||||3106200|3550308|".slice(2);
  // The payer is listed once in 0150 though several freights name him. E110 owes 120, from freight
  // 8 alone: 9 has its tax withheld, 10 is cancelled, and the tax of 12 belongs to SP.
  expect(lines).toEqual([
    expect.stringContaining("|0150|98765432000198|Ipê Comércio|"),
    `|D100|1|0|98765432000198|57|00|1||8|${chave}|30112026||0||1000,00|0,00|0|1000,00|1000,00|120,00|0,00|${place}`,
    "|D190|000|6353|12,00|1000,00|1000,00|120,00|0,00||",
    `|D100|1|0|98765432000198|57|00|1||9|${chave}|30112026||0||1000,00|0,00|0|1000,00|0,00|0,00|0,00|${place}`,
    "|D190|060|6353|0,00|1000,00|0,00|0,00|0,00||",
    `|D100|1|0||57|02|1||10|${chave}|${"|".repeat(15)}`,
    expect.stringContaining("|1000,00|0,00|0|1000,00|0,00|0,00|0,00|"),
    "|D190|090|6353|0,00|1000,00|0,00|0,00|0,00||",
    expect.stringMatching(/^\|E110\|120,00\|/),
  ]);
  expect(avisos!.join()).not.toContain("sem movimento");
  // Freight 12 is booked with zero tax, so the user has to be told that its 120 is due in another
  // state.
  expect(avisos!.join()).toMatch(/em outro estado: 12 \(SP, R\$\s120,00\)/);
  // Its regime is that under which they were issued.
  keepXml(context.store, "loja", "authorised", chave, "<CTe><CRT>1</CRT></CTe>");
  expect((await generate({ id: spedFiscal!.id })).avisos!.join()).toContain("Simples");
});

it("industries get their IPI book, and take off what they paid for materials", async () => {
  const notes = context.records(NfeSchema);
  // A valor of 0 leaves the ipi member out altogether, which stands for goods without IPI and not
  // for goods taxed at zero.
  const item = (cfop: string, valor: number, cst = "50") => ({
    cfop,
    subtotal: 100,
    total: 100,
    impostos: { icms: { cst: "00" }, ...(valor && { ipi: { cst, aliquota: valor, baseValor: 100, valor } }) },
  });
  const bought = (valor: number, ...cfops: string[]) =>
    sale(9, {
      tipo: "nfeentrada",
      situacao: "ACEITA",
      entradaDataHoraAceiteRejeicao: "2026-11-10T12:00:00-03:00",
      produtos: cfops.map((cfop) => item(cfop, valor)),
    });
  context.transaction(() => {
    // One note holds goods with 10 of IPI and goods without any, under the same CFOP. They have to
    // come out as two rows, 50 and 53.
    notes.create(sale(1, { valorIpi: 10, produtos: [item("5101", 10), item("5101", 0)] }));
    // What is bought to be sold again gives no credit.
    notes.create(bought(15, "1101", "1102"));
  });
  const books = async (month: string) => (await textOf((await generate(await create(month))).spedFiscal)).split("\r\n");
  const november = await books("2026-11");
  expect(november[0]).toMatch(/\|0\|$/);
  // Materials under 1101 give 15 of credit, while 1102 shows the same value of 115 with no base or
  // tax. Sales owe 10, so E520 ends with 5 to carry over and nothing to pay.
  expect(november.filter((line) => /^\|(0002|E5..)/.test(line))).toEqual([
    "|0002|00|",
    "|E500|0|01112026|30112026|",
    "|E510|1101|00|115,00|100,00|15,00|",
    "|E510|1102|49|115,00|0,00|0,00|",
    "|E510|5101|50|110,00|100,00|10,00|",
    "|E510|5101|53|100,00|0,00|0,00|",
    "|E520|0,00|10,00|15,00|0,00|0,00|5,00|0,00|",
  ]);
  notes.create(sale(2, { valorIpi: 10, dataHoraEmissao: "2026-12-05T10:00:00-03:00", produtos: [item("6101", 10)] }));
  // Nothing is owed for what goes back to a supplier and gave no credit.
  notes.create(
    sale(5, {
      finalidadeEmissao: "dev",
      dataHoraEmissao: "2026-12-06T10:00:00-03:00",
      produtos: [item("5202", 7), item("6411", 7)],
    }),
  );
  // Imported goods that come back bring the IPI with which they were sold.
  notes.create(
    sale(4, {
      tipoOperacao: "e",
      finalidadeEmissao: "dev",
      dataHoraEmissao: "2026-12-06T10:00:00-03:00",
      produtos: [item("1202", 2)],
    }),
  );
  // The 5 from November and the 2 on the returned goods are set against the 10 owed, which leaves
  // 3 to pay. November must have been generated before, or the opening 5 would be missing.
  expect((await books("2026-12")).find((line) => line.startsWith("|E520"))).toBe(
    "|E520|5,00|10,00|2,00|0,00|0,00|0,00|3,00|",
  );
  // A shop that sends goods back with the supplier's IPI on them has become no industry.
  notes.create(
    sale(3, {
      valorIpi: 10,
      dataHoraEmissao: "2026-10-05T10:00:00-03:00",
      finalidadeEmissao: "dev",
      produtos: [item("5202", 10)],
    }),
  );
  // The one note of October is a return with IPI on it. Neither the industry record nor any part
  // of the IPI book may follow from that.
  expect((await books("2026-10")).some((line) => /^\|(0002|E5)/.test(line))).toBe(false);
});

it("belongs to one month, and shows accountants only those who let them", async () => {
  // The month is refused when the record is created, so no file can be asked for it.
  expect(await outcome(create("2026-13"))).toContain("Escolha o mês");
  const record = await create("2026-10");
  const { spedFiscal, avisos } = await generate(record);
  expect(avisos!.join()).toContain("Não há notas");
  expect(avisos!.join()).not.toContain("leiaute");
  expect((await generate(await create("2031-01"))).avisos!.join()).toContain(
    "leiaute do SPED para 2031 ainda não está no sistema",
  );
  // The file of February is the one that is to bring the inventory of the end of the year before.
  expect((await generate(await create("2026-02"))).avisos!.join()).toContain("o inventário de 31/12/2025 (bloco H)");
  const served = { situacao: "SITUACAO_AUTORIZADA", dataCompetencia: "2026-08-03T12:00:00Z" } as const;
  context.records(NfseSchema).create(served);
  expect((await generate(await create("2026-08"))).avisos!.join()).toContain("As NFS-e não fazem parte dele");
  // The whole generated record is sent back with another month. Its old path is still in the
  // request, so it is the update rule that has to clear it.
  const changed = await call<{ spedFiscal: SpedFiscalJson }>("PUT", "/sped-fiscal", {
    id: record.id,
    spedFiscal: { ...spedFiscal, competencia: "2026-09" },
  });
  expect(changed.spedFiscal.arquivoFilePath).toBeFalsy();
});

it("hands an accountant the files of the companies that have him, and no others", async () => {
  const record = await create("2026-10");
  const { id } = (await generate(record)).spedFiscal!;
  const partner = shops.system.users.get("outra.admin");
  // A context of the partner himself, without a company of his own choice, as opposed to the
  // admin's calls elsewhere.
  const accountant = new Context(shops.store, { partner });
  const list = async () =>
    (await shops.call<ListSpedResponseJson>(accountant, "POST", "/parceiro/sped", { competencia: "2026-10" }))
      .clientes ?? [];
  const load = () => shops.call<ArquivoJson>(accountant, "POST", "/parceiro/sped/arquivo", { orgId: "loja", id });
  // Before the company names him, the list is empty and fetching the file by its known id is
  // refused as well.
  expect(await list()).toEqual([]);
  expect(await outcome(load())).toContain("não acompanha");
  context
    .records(ConfigSchema)
    .create({ nome: "Loja", dfe: { contador: { email: partner.email?.toUpperCase() } } }, "loja");
  saveAccountant(context, "loja", (contador) => ({
    ...contador,
    acompanhamento: {
      situacao: "CONTADOR_ACOMPANHAMENTO_SITUACAO_ATIVO",
      email: partner.email,
      parceiroId: partner.id,
    },
  }));
  expect(await list()).toMatchObject([{ orgId: "loja", id }]);
  const sendTo = (email?: string) => call("POST", `/sped-fiscal/${id}/envia-email`, { email });
  // A mail to another person counts as sent, but not as sent to the accountant.
  await sendTo("socio@loja.example");
  expect((await list())[0].enviadoContadorEm).toBeFalsy();
  // Whoever fetches the file himself has it as well: the company hears of what changes after that.
  await load();
  expect((await list())[0].enviadoContadorEm).toBeTruthy();
  // A new file clears the mark, since what the accountant holds is now the former one. Sending it
  // to him sets the mark again.
  await generate(record);
  expect((await list())[0].enviadoContadorEm).toBeFalsy();
  await sendTo(partner.email);
  expect((await list())[0].enviadoContadorEm).toBeTruthy();
  // Both companies are asked for, but the partner follows just one. The other is left out of the
  // answer without an error.
  const { itens } = await shops.call<ListSituacaoCarteiraResponseJson>(accountant, "POST", "/sped-fiscal/carteira", {
    orgIds: ["loja", "outra"],
  });
  expect(itens!.map(({ orgId }) => orgId)).not.toContain("outra");
  expect(itens).toContainEqual(expect.objectContaining({ orgId: "loja", competencia: "2026-10" }));
  const { nome, conteudo = "" } = await load();
  expect([nome, Buffer.from(conteudo, "base64").toString("latin1").slice(0, 6)]).toEqual([
    "sped-fiscal-12345678000195-2026-10.txt",
    "|0000|",
  ]);
});

it("sums the documents up", async () => {
  const notes = context.records(NfeSchema);
  // What the note adds to its goods stands under their CFOP as well, so that these come to the total.
  const withFreight = {
    total: 112.5,
    produtos: [{ cfop: "5102", total: 100, subtotal: 100, valorFrete: 12.5, impostos: { icms: { valor: 18 } } }],
  };
  const back = { tipoOperacao: "e", finalidadeEmissao: "dev", produtos: [] };
  // The draft has no date of issue, and the second query looks for it under today.
  notes.create({ tipo: "nfe", situacao: "DIGITADA", total: 7 });
  const replacement = { tipo: "nfe", reimpressao: true, produtos: [] };
  // Most of these must not count as sales, though they carry the total of 100 and the 18 of ICMS
  // from sale.
  for (const more of [
    withFreight,
    back,
    // To a supplier, and a purchase under a note of one's own.
    { finalidadeEmissao: "dev", produtos: [] },
    { tipoOperacao: "e", produtos: [] },
    replacement,
    // A gift sells nothing, and owes its taxes.
    { semVenda: true, produtos: [], valorIcms: 2 },
    { situacao: "CANCELADA" },
    { dataHoraEmissao: "2026-10-05T12:00:00Z" },
  ])
    notes.create(sale(1, more));
  const answer = await call<object>("POST", "/dfe/dashboard", { inicio: "2026-11-01", fim: "2026-11-30" });
  // One sale of 112.50 counts. The taxes are its 18 plus the 2 of the gift, and the two returns,
  // one in each direction, are grouped under Devolução.
  expect(answer).toMatchObject({
    kpis: { autorizadas: 1, valor: 112.5, impostos: 20, canceladas: 1 },
    impostos: [{ nome: "ICMS", valor: 20 }],
    cfops: [{ cfop: "5102", valor: 112.5 }],
    resumoPorFinalidade: expect.arrayContaining([expect.objectContaining({ finalidade: "Devolução", quantidade: 2 })]),
  });
  expect(await call<object>("POST", "/dfe/dashboard", { inicio: today(), fim: today() })).toMatchObject({
    kpis: { pendentes: 1 },
  });
  const months = (answer as { statusMensal: { mes: string; autorizadas: number }[] }).statusMensal;
  // The months reach back beyond the period asked for, so the note of October appears here though
  // it is missing from the figures above.
  expect(months.map(({ mes, autorizadas }) => `${mes} ${autorizadas ?? 0}`).slice(-2)).toEqual([
    "2026-10 1",
    "2026-11 1",
  ]);
});

it("names a credit that does not pass on, because a month in between has no file", async () => {
  const months = context.records(SpedFiscalSchema);
  const first = await generate(await create("2026-07"));
  expect(first.avisos!.join()).toContain("se 06/2026 terminou com saldo credor em outro sistema");
  // Stored directly with a time of generation and a credit, which is enough for the rules to take
  // August for a generated month.
  months.create({ competencia: "2026-08", geradoEm: "2026-09-01T12:00:00Z", saldoCredor: 1113.18 });
  const told = async (month: string) =>
    (await generate(await create(month))).avisos?.filter((text) => text.includes("saldo credor de R$"));
  expect(await told("2026-10")).toEqual([expect.stringContaining("R$ 1.113,18 de 08/2026 não está neste arquivo")]);
  // September follows August directly and takes over its credit, so it has nothing to report.
  // October is then generated again and finds September, so its warning is gone. The order of the
  // two calls matters.
  expect([await told("2026-09"), await told("2026-10")]).toEqual([[], []]);
});

it("names a month before that has notes and no file: what is left of it would be missing", async () => {
  // June has an authorised sale and no file. That alone is reason to warn in July, because nobody
  // knows yet whether June ends with a credit.
  context.records(NfeSchema).create(sale(1, { dataHoraEmissao: "2026-06-10T12:00:00Z" }));
  const july = await create("2026-07");
  expect((await generate(july)).avisos!.join()).toContain("Falta o arquivo de 06/2026");
  await generate(await create("2026-06"));
  // The same July record is generated again, which replaces its warnings. The one about June has
  // no ground any more.
  expect((await generate(july)).avisos!.join()).not.toContain("Falta o arquivo");
});

it("a month that changes after it was written says so, and so does the next one, whose credit follows", async () => {
  const bought: NfeJson = {
    tipo: "nfeentrada",
    situacao: "ACEITA",
    numero: 9,
    dataHoraEmissao: "2026-11-20T12:00:00Z",
    entradaDataHoraAceiteRejeicao: "2026-11-21T12:00:00Z",
    produtos: [
      {
        produtoNomeNfe: "Queijo",
        un: "UN",
        quantidade: 1,
        cfop: "5102",
        impostos: { icms: { cst: "00", valor: 18, aliquota: 18, baseValor: 100 } },
      },
    ],
  };
  const configs = context.records(ConfigSchema);
  configs.create({ nome: "Loja", dfe: { regimeTributario: "NORMAL" } }, "loja");
  const note = context.records(NfeSchema).create(bought);
  const [november, december] = [await create("2026-11"), await create("2026-12")];
  // In order, so that December starts with the credit of 18 that November leaves.
  for (const month of [november, december]) await generate(month);
  // Reads the record from the store at each call, since the notices are put there by other rules
  // and the objects held here do not change.
  const warned = ({ id = "" }: SpedFiscalJson) =>
    context
      .records(SpedFiscalSchema)
      .get(id)
      .avisos?.filter((text) => text.includes("depois da geração")) ?? [];
  expect([warned(november), warned(december)]).toEqual([[], []]);
  // Back to PENDENTE, the purchase no longer counts as accepted, and the file of November no
  // longer agrees with the notes.
  keepNote(context, { ...note, situacao: "PENDENTE" }, { version: true });
  expect(warned(november)).toHaveLength(1);
  expect((await generate(november)).avisos!.join()).toContain("esperam o aceite ficam fora do arquivo, com o crédito");
  // The new file of November drops its own notice. Its credit has fallen from 18 to 0, so now it
  // is December that was written with an outdated amount.
  expect([warned(november), warned(december)]).toEqual([[], [expect.stringContaining("saldo credor de 11/2026")]]);
});
