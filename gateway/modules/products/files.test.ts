/*
 * Drives the product import through its route for one test company, and checks the answer as well
 * as the records that the import leaves behind. Later tests cover label pages filled from
 * templates and the fixed-length lines for scales. The company and its records are shared by the
 * whole run, so the order of the tests matters: bread stored by one test is renamed, counted and
 * taxed by the next ones. A test whose leftovers would disturb others removes its products at the
 * end. The rules modules are imported for their effects alone, and a clock is replaced where an
 * import has to pause between lines.
 */
import "./files.rules.ts";
import "./labels.rules.ts";
import "./products.rules.ts";
import { BatchSchema } from "#schema/batch/batch_pb.js";
import { EtiquetaSchema, type ListResponseJson } from "#schema/etiqueta/etiqueta_pb.js";
import type { ExportProductsResponseJson, ImportResponseJson } from "#schema/produto/service_pb.js";
import { MovimentoEstoqueSchema } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { EstoqueSchema } from "#schema/estoque/estoque_pb.js";
import { CategoriaSchema } from "#schema/categoria/categoria_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { TributacaoSchema } from "#schema/tributacao/tributacao_pb.js";
import { afterAll, describe, expect, it, vi } from "vitest";
import { effort } from "../../../src/core/services/effort.ts";
import { productColumns } from "../../../src/modules/products/shared/columns.ts";
import { writeTemplate } from "../../../src/modules/products/shared/labelTemplate.ts";
import { findRoute } from "../../core/routes.ts";
import { makeTestCompanies, outcome } from "../../core/testCompanies.ts";
import { moveStock } from "../stock/shared/moveStock.ts";
import { fillTemplate } from "./labelPage.ts";
import addExamples from "./labels.samples.ts";
import { scaleFault, scaleLine } from "./scaleFile.ts";

const companies = makeTestCompanies([{ id: "emporio", name: "Empório" }], findRoute);
afterAll(companies.close);
const context = companies.as("emporio.admin");
const records = context.records(ProdutoSchema);
/**
 * Takes the first product with exactly this name. The exclamation mark only quiets the compiler:
 * after a wrong name, the test stops where a field of undefined is read.
 */
const find = (nome: string) => records.list().find((product) => product.nome === nome)!;

describe("import", () => {
  const file = [
    "Nome;Código;EAN;Preço;Estoque;NCM;Categoria;Marca",
    "Pão de queijo;10;;12,50;8;19059090;Quitandas;Vó Tereza",
    "Café;11;7891000100103;12,5O;;09012100;Cafés;",
    "Mel;12;;28,90;3;0409000;Méis;",
    "Chá;13;7891000100103;9,90;;;Chás;",
    "Chá verde;14;7891000100103;9,90;;;Chás;",
    "<script>alert(1)</script>;15;;1,00;;;;",
    ";16;;1,00;;;;",
  ].join("\r\n");
  // Options come last in the request, so a test can override the defaults. Neither updateIfExists
  // nor overwriteIfExists is set here, which means that products already stored stay as they are
  // unless a test asks for more.
  const run = (options: object = {}, fileString = file) =>
    companies.call<ImportResponseJson>(context, "POST", "/produtos/import", {
      fileString,
      fileName: "loja.csv",
      importCategoria: true,
      importFabricante: true,
      ...options,
    });
  const failures = ({ errorGroup }: ImportResponseJson) =>
    errorGroup!.errors!.map(({ product, reason }) => `${product}: ${reason}`);

  it("checks without storing, and names each line that is wrong", async () => {
    const answer = await run({ validateOnly: true });
    expect(answer).toMatchObject({ created: 2, failed: 5 });
    expect(failures(answer)).toEqual([
      'Linha 3 (Café): "12,5O" não é um número em "Preço Venda à Vista".',
      'Linha 4 (Mel): O NCM "0409000" não tem 8 dígitos.',
      "Linha 5 (Chá): O código de barras 7891000100103 já está na linha 3.",
      "Linha 6 (Chá verde): O código de barras 7891000100103 já está na linha 3.",
      "Linha 8: Falta preencher Nome: nenhum produto tem este código.",
    ]);
    // Must run before any test that stores products: it expects the whole company to be empty, not
    // just the names of this file.
    expect(records.list()).toEqual([]);
  });

  // The margin of 10 % ties the two prices together: 50 gives 55 at the start, and a new cash
  // price of 60 gives 66.
  it("takes the prices along that stand by a percentage of the cash price, unless the file has its own", async () => {
    const product = { valorUnitario: 50, margemLucroAprazo: 10, precoVendaAprazo: 55 };
    const { id = "" } = records.create({ nome: "Verniz", codigoProduto: "V1", situacao: "ATIVO", ...product });
    const onCredit = async (text: string) => {
      await run({ overwriteIfExists: true }, text);
      return records.get(id).precoVendaAprazo;
    };
    expect(await onCredit("Código;Preço\r\nV1;60")).toBe(66);
    // In an exported file, what nobody has changed is no price of its own.
    const exported = `Código;Preço;Preço a prazo;Versão ao exportar\r\nV1;65;66;${records.get(id).fields!.updatedAt}`;
    // The file still says 66 on credit, which is what the record held at the version it names. So
    // it counts as untouched and follows the cash price: 65 and 10 % are 71.5.
    expect(await onCredit(exported)).toBe(71.5);
    // Without the version column the 72 is taken as meant. The margin alone would have given 77.
    expect(await onCredit("Código;Preço;Preço a prazo\r\nV1;70;72")).toBe(72);
    records.remove(id);
  });

  it("asks before most products would be sold at what they cost, as by a supplier's list", async () => {
    const prices = { situacao: "ATIVO", precoCusto: 5, valorUnitario: 10 };
    const ids = ["F1", "F2", "F3"].map(
      (codigoProduto) => records.create({ nome: codigoProduto, codigoProduto, ...prices }).id!,
    );
    // The part before the first colon is the error code, or "done" if the import went through. The
    // prices are read back next to it, to show that a refused import has changed none of the
    // three.
    const sold = async (text: string, options = {}) => {
      const [said] = (await outcome(run({ overwriteIfExists: true, ...options }, text))).split(":");
      return [said, ...ids.map((id) => records.get(id).valorUnitario)];
    };
    // Two of three lines would sell at 5,40 what costs 5, so the whole file is refused, including
    // F3 with its good price of 11.
    const list = "Código;Preço\r\nF1;5,40\r\nF2;5,40\r\nF3;11";
    expect(await sold(list)).toEqual(["PRECO_DE_CUSTO", 10, 10, 10]);
    // Here only F3, at 5,50, comes near the cost of 5. One of three is not most of them, so no
    // question is asked.
    expect(await sold("Código;Preço\r\nF1;6,50\r\nF2;7\r\nF3;5,50")).toEqual(["done", 6.5, 7, 5.5]);
    // The same list as the refused one goes through once vendePeloCusto confirms it.
    expect(await sold(list, { vendePeloCusto: true })).toEqual(["done", 5.4, 5.4, 11]);
    for (const id of ids) records.remove(id);
  });

  it("makes each category once, though two people bring their files together", async () => {
    // Each line waits for others.
    let now = 0;
    // Each reading of the clock is a second later than the last, so the import finds its turn used
    // up and lets the other one go on. At real speed the first file could be finished before the
    // second had begun, and the test would prove nothing.
    const clock = vi.spyOn(performance, "now").mockImplementation(() => (now += 1000));
    const files = ["Ana", "Rui"].map((who) =>
      ["Nome;Categoria", ...["Doces", "Frios", "Pães"].map((category) => `${category} de ${who};${category}`)].join(
        "\r\n",
      ),
    );
    await Promise.all(files.map((text) => run({}, text)));
    clock.mockRestore();
    // Six products name three categories, each from both files. An import that looked a category
    // up, paused, and then created it without looking again would leave doubles here.
    expect(
      context
        .records(CategoriaSchema)
        .list()
        .map(({ nome }) => nome),
    ).toEqual(["Doces", "Frios", "Pães"]);
    // Removes the six products, as later tests count what is created and unchanged. The categories
    // stay.
    for (const { id } of records.list()) records.remove(id!);
  });

  it("takes the good lines once, with their stock as movements", async () => {
    await run();
    const bread = find("Pão de queijo");
    expect(bread).toMatchObject({
      valorUnitario: 12.5,
      quantidadeEstoqueTotal: 8,
      categoriaNome: "Quitandas",
      fabricanteNome: "Vó Tereza",
    });
    // The second run has the same file and no leave to change products, so both good lines count
    // as unchanged.
    expect(await run()).toMatchObject({ created: 0, unchanged: 2 });
    // One movement in the whole company: the 8 of the bread. The other good line has no stock, and
    // the second run adds nothing. An earlier test that stored stock would break this count.
    expect(context.records(MovimentoEstoqueSchema).list()).toHaveLength(1);
  });

  // Code 10 finds the bread although the file gives it a longer name. With updateIfExists only the
  // empty cost is filled, so name and price of 12.5 stay; overwriteIfExists replaces both, and
  // leaves category and stock, for which the file has no columns.
  it("fills what is missing, or replaces what the file has columns for", async () => {
    const next = "Nome;Código;Preço;Preço de custo\r\nPão de queijo mineiro;10;13,00;7,00";
    await run({ updateIfExists: true }, next);
    expect(find("Pão de queijo")).toMatchObject({ valorUnitario: 12.5, precoCusto: 7 });
    expect(await run({ overwriteIfExists: true }, next)).toMatchObject({ updated: 1 });
    // The same file once more finds nothing different, so the product counts as unchanged, not as
    // updated.
    expect(await run({ overwriteIfExists: true }, next)).toMatchObject({ updated: 0, unchanged: 1 });
    expect(find("Pão de queijo mineiro")).toMatchObject({
      valorUnitario: 13,
      categoriaNome: "Quitandas",
      quantidadeEstoqueTotal: 8,
    });
  });

  it("puts goods on the shelves of each stock location, and hands them out so that they come back the same", async () => {
    context.records(EstoqueSchema).create({ nome: "Loja 2" });
    // A bare shelf belongs to PADRAO. "A: 3" also stays whole as a shelf there, despite its colon,
    // while "loja 2" finds the location Loja 2 in spite of the small letter. The quotes keep the
    // semicolon inside one cell.
    await run({}, `Nome;Código;Localização\r\nBieleta;B1;A-12\r\nCoxim;B2;"A: 3; loja 2: C-7"`);
    expect(find("Bieleta").localizacoes).toEqual([{ estoqueNome: "PADRAO", localizacao: "A-12" }]);
    const places = [
      { estoqueNome: "PADRAO", localizacao: "A: 3" },
      { estoqueNome: "Loja 2", localizacao: "C-7" },
    ];
    expect(find("Coxim").localizacoes).toEqual(places);
    // Uses the column's own read(), so that the text the product list writes is the text the
    // import has to understand. If one of the two changes its way of writing shelves, the product
    // no longer comes back unchanged.
    const column = productColumns.find(({ key }) => key === "localizacoes")!;
    const again = `Código;Localização\r\nB2;"${column.read(find("Coxim"))}"`;
    expect(await run({ overwriteIfExists: true }, again)).toMatchObject({ updated: 0, unchanged: 1 });
    // Prateleira is understood as the same column. The bare D-1 replaces the shelf in PADRAO only,
    // and the one in Loja 2 stays.
    await run({ overwriteIfExists: true }, "Código;Prateleira\r\nB2;D-1");
    expect(find("Coxim").localizacoes).toEqual([{ estoqueNome: "PADRAO", localizacao: "D-1" }, places[1]]);
    for (const nome of ["Bieleta", "Coxim"]) records.remove(find(nome).id!);
  });

  it("takes a count that names goods by their codes alone", async () => {
    // Code 10 is known and needs no name. Code 999 is not, and without a name no product can be
    // made of it, so that line fails while the other is still stored.
    expect(failures(await run({ overwriteIfExists: true }, "Cód.;Contado\n10;6,5\n999;1"))).toEqual([
      "Linha 3: Falta preencher Nome: nenhum produto tem este código.",
    ]);
    expect(find("Pão de queijo mineiro")).toMatchObject({ quantidadeEstoqueTotal: 6.5, valorUnitario: 13 });
    // With both columns there, the new price of 13 wins over the 12 beside it.
    await run({ overwriteIfExists: true }, "Cód.;Preço;Novo preço\n10;12;13");
    expect(find("Pão de queijo mineiro").valorUnitario).toBe(13);
    // Beside what the shop should have; a line that nobody counted changes nothing.
    for (const [counted, expected] of [
      ["4", 4],
      ["", 4],
    ]) {
      // The counted 4 wins over the 6,5 that was expected. In the second round the count is empty,
      // and the stock stays at 4 instead of falling back to 6,5.
      await run({ overwriteIfExists: true }, `Cód.;Estoque;Contado\n10;6,5;${counted}`);
      expect(find("Pão de queijo mineiro").quantidadeEstoqueTotal).toBe(expected);
    }
  });

  // The tax is found by its name without regard to accents and capitals, and the CEST loses its
  // dots: 17.062.00 becomes 1706200. A tax that is not in the records fails the line instead of
  // being created, as categories are.
  it("brings the tax data that the accountant has filled in", async () => {
    const { id } = context.records(TributacaoSchema).create({ nome: "Substituição tributária" });
    const next = [
      "Nome;Código;NCM;CEST;Tributação",
      "Pão de queijo mineiro;10;19059090;17.062.00;substituicao tributaria",
      "Torrada;;4090000;500100;Isenta",
    ].join("\n");
    expect(failures(await run({ overwriteIfExists: true }, next))).toEqual([
      'Linha 3 (Torrada): A tributação "Isenta" não está no cadastro.',
    ]);
    expect(find("Pão de queijo mineiro")).toMatchObject({
      cest: "1706200",
      tributacaoId: id,
      tributacaoNome: "Substituição tributária",
    });
  });

  it("a list that was handed out and comes back with new prices leaves what was sold meanwhile", async () => {
    await run({}, "Nome;Código;Preço;Estoque\r\nGeleia;G1;20,00;10");
    const { id: produtoId = "" } = find("Geleia");
    const { export: file } = await companies.call<ExportProductsResponseJson>(context, "POST", "/produtos/export", {
      format: "EXPORT_FORMAT_CSV",
      filter: { ids: [produtoId] },
    });
    const text = Buffer.from(file!.fileContent!, "base64").toString("utf8");
    moveStock(context, { origem: "VENDA", origemId: "geleia" }, [{ lineId: "1", produtoId, quantidade: -2 }]);
    // The stock column still says 10, as when it was handed out, so it is no change and the 8 left
    // after the sale stay. replace() touches the first match only, so the price has to be the
    // first 20 in the text.
    await run({ overwriteIfExists: true }, text.replace("20", "22"));
    expect(find("Geleia")).toMatchObject({ valorUnitario: 22, quantidadeEstoqueTotal: 8 });
    // Now the 10 itself was changed to 7, which makes it a count that the import takes over.
    await run({ overwriteIfExists: true }, text.replace(";10;", ";7;"));
    expect(find("Geleia").quantidadeEstoqueTotal).toBe(7);
  });

  it("sets the stock to what the file says, also when goods were sold since its last import; what is sold out stays so", async () => {
    const next = "Nome;Cód.;Estoque Atual\r\nBroa;00020;10";
    await run({}, next);
    // The quantity is part of origemId, so the two sales, v-2 and v-10, are different sources of
    // movements.
    const sell = (quantidade: number) =>
      moveStock(context, { origem: "VENDA", origemId: `v${quantidade}` }, [
        { lineId: "1", produtoId: find("Broa").id!, quantidade },
      ]);
    sell(-2);
    // This file was not exported and has no version, so its 10 is taken as the stock of now and
    // replaces the 8, though the same file was imported before.
    await run({ overwriteIfExists: true }, next);
    expect(find("Broa").quantidadeEstoqueTotal).toBe(10);
    sell(-10);
    // Zero is a stock, not a gap to fill, so updateIfExists leaves it. The added line has the code
    // without its zeros and must find the same product; the list below would otherwise hold a
    // second Broa.
    await run({ updateIfExists: true }, `${next}\r\nBroa;20;7`);
    expect(records.list({ match: { nome: "Broa" } })).toMatchObject([{ quantidadeEstoqueTotal: 0 }]);
  });
});

// The barcode belongs to size 38, but the NCM is stored so that both the model and the size show
// it. The answer counts one update, not two.
it("tax data that come under the barcode of a size are those of its product, from which notes take them", async () => {
  const variations = { a: { attributes: { Tamanho: "38" }, barcode: "7891000315507" } };
  await companies.call(context, "POST", "/produtos", { produto: { nome: "Tênis", variations } });
  const fileString = "EAN;NCM\r\n7891000315507;64041100";
  const request = { fileString, overwriteIfExists: true };
  expect(await companies.call(context, "POST", "/produtos/import", request)).toMatchObject({ updated: 1 });
  expect([find("Tênis").ncm, find("Tênis - 38").ncm]).toEqual(["64041100", "64041100"]);
});

it("takes nothing off a product whose sizes are counted: the total would no longer be theirs", async () => {
  const variations = {
    a: { attributes: { Tamanho: "P" }, quantity: 4 },
    b: { attributes: { Tamanho: "M" }, quantity: 6 },
  };
  // The sizes hold 4 and 6, so the total is 10. A file that says 8 doesn't tell which size lacks
  // two, so the line is refused and the total stays.
  const produto = { nome: "Camiseta lisa", codigoProduto: "CAM9", variations };
  await companies.call(context, "POST", "/produtos", { produto });
  const answer = await companies.call<ImportResponseJson>(context, "POST", "/produtos/import", {
    fileString: "Código;Estoque\r\nCAM9;8",
    overwriteIfExists: true,
  });
  expect(answer.errorGroup!.errors![0]!.reason).toContain("Escolha a variação");
  expect(find("Camiseta lisa").quantidadeEstoqueTotal).toBe(10);
});

it("names lines that could be one product or two, instead of losing the stock of one", async () => {
  const bring = async (...lines: string[]) => {
    const request = {
      fileString: ["Nome;Código;Estoque", ...lines].join("\n"),
      fileName: "nomes.csv",
      overwriteIfExists: true,
    };
    const { created, errorGroup } = await companies.call<ImportResponseJson>(
      context,
      "POST",
      "/produtos/import",
      request,
    );
    return [created, errorGroup!.errors!.map(({ product }) => product)];
  };
  // CALCAO is the same name as Calção without accent and capitals, so one of the two stocks would
  // be lost. The first two Gorro have codes of their own and are two products; the third has none
  // and could be either. That leaves 3 created and 2 named.
  expect(await bring("Calção;;5", "CALCAO;;7", "Gorro;81;5", "Gorro;82;7", "Gorro;;9")).toEqual([
    3,
    ["Linha 3 (CALCAO)", "Linha 6 (Gorro)"],
  ]);
  // The same doubt holds against stored products: two are called Gorro by now, so a line without a
  // code is refused here too.
  expect(await bring("Gorro;;9")).toEqual([0, ["Linha 2 (Gorro)"]]);
});

// The average follows a corrected cost downwards, 120 to 12, but a dearer list price of 13 leaves
// it at 12. Each call depends on the one before, and the awaits in the array keep them in order.
it("a cost that a list had ten times too high is put right with it, also in the average, until goods are bought", async () => {
  const costs = async (custo: string) => {
    const fileString = `Nome;Custo;Estoque\nVaso de barro;${custo};40`;
    await companies.call(context, "POST", "/produtos/import", { fileString, overwriteIfExists: true });
    return find("Vaso de barro").custoMedio;
  };
  // A dearer one has cost what it has cost.
  expect([await costs("120,00"), await costs("12,00"), await costs("13,00")]).toEqual([120, 12, 12]);
  const { id = "" } = find("Vaso de barro");
  const bought = { origem: "MANUAL", origemId: "nota", referencia: "Entrada" } as const;
  // Buys 40 at 14 on top of 40 at 12: (480 + 560) / 80 = 13. From then on the average rests on a
  // purchase, and neither 130 nor 13 in a list moves it.
  moveStock(context, bought, [{ lineId: "1", produtoId: id, quantidade: 40, custoUnitario: 14 }]);
  expect([await costs("130,00"), await costs("13,00")]).toEqual([13, 13]);
});

it("tells the sizes of a model apart that stand in a column of their own", async () => {
  // Size and colour are added to the name, and a dash counts as no colour. The third name already
  // ends in "G azul", so nothing is added twice.
  const lines = ["901;Camiseta lisa;P;Azul;5", "902;Camiseta lisa;M;-;3", "903;Camiseta lisa G azul;G;Azul;2"];
  const fileString = ["Código;Nome;Tamanho;Cor;Estoque", ...lines].join("\n");
  const bring = () => companies.call<ImportResponseJson>(context, "POST", "/produtos/import", { fileString });
  // The second import has to build the same names and codes as the first, or it would create the
  // three again instead of finding them unchanged.
  expect([(await bring()).created, (await bring()).unchanged]).toEqual([3, 3]);
  const stock = ["Camiseta lisa P Azul", "Camiseta lisa M", "Camiseta lisa G azul"].map(find);
  expect(stock.map(({ quantidadeEstoqueTotal }) => quantidadeEstoqueTotal)).toEqual([5, 3, 2]);
});

it("a supplier's list turns no product into another one that has the same code", async () => {
  const oil = { codigoProduto: "1441", codigoBarra: "7891000053508" };
  records.create({ nome: "Bacon em cubos", codigoProduto: "1440", situacao: "ATIVO" }, "bacon");
  records.create({ nome: "Óleo de soja", ...oil, situacao: "ATIVO" }, "oleo");
  // The first line has the code of the bacon but a name with nothing in common, so it is refused.
  // The second has the oil's code with another barcode, and the oil must stay as it is. The third
  // shares the words of the stored name, so it is a new name for the same product.
  const lines = ["1440;;Vassoura de palha", "1441;7896004711010;Sabão em pó", "1440;;Bacon defumado em cubos"];
  const answers = [];
  // One request for each line, in turn, since lines with the same code in one file would also be
  // compared with each other.
  for (const line of lines)
    answers.push(
      await companies.call<ImportResponseJson>(context, "POST", "/produtos/import", {
        fileString: `Código;EAN;Nome\n${line}`,
        fileName: "fornecedor.csv",
        updateIfExists: true,
        overwriteIfExists: true,
      }),
    );
  expect(answers[0]).toMatchObject({ updated: 0, failed: 1 });
  expect(answers[0]!.errorGroup!.errors![0]!.reason).toContain('é de "Bacon em cubos"');
  expect(records.get("oleo")).toMatchObject({ nome: "Óleo de soja", ...oil });
  expect(answers[2]).toMatchObject({ updated: 1 });
  expect(records.get("bacon").nome).toBe("Bacon defumado em cubos");
});

it("a list that was handed out and comes back changes what was changed in it, and nothing that colleagues did meanwhile", async () => {
  // Only Date is replaced, so promises and timers of the calls still run. The second between
  // creating, exporting and changing gives each step a time of its own; with equal times, a change
  // after the export could not be told from one before it.
  vi.useFakeTimers({ toFake: ["Date"] });
  const [honey, jam] = ["Mel de engenho", "Doce de leite"].map((nome, at) =>
    records.create({ nome, codigoProduto: `77${at}`, valorUnitario: 95.9, precoCusto: 60, situacao: "ATIVO" }),
  );
  vi.advanceTimersByTime(1000);
  const { export: file } = await companies.call<ExportProductsResponseJson>(context, "POST", "/produtos/export", {
    format: "EXPORT_FORMAT_CSV",
    filter: { ids: [honey.id, jam.id] },
  });
  vi.advanceTimersByTime(1000);
  records.update(honey.id!, { ...records.get(honey.id!), valorUnitario: 120, precoCusto: 80 });
  const text = Buffer.from(file!.fileContent!, "base64").toString();
  // Changes the jam's line alone. The honey goes back with the 95,9 it was exported with, while
  // its record says 120 by now.
  const lines = text.split("\n").map((line) => (line.includes("Doce de leite") ? line.replace("95,9", "99,9") : line));
  await companies.call(context, "POST", "/produtos/import", {
    fileString: lines.join("\n"),
    fileName: "lista.csv",
    updateIfExists: true,
    overwriteIfExists: true,
  });
  vi.useRealTimers();
  expect(records.get(honey.id!)).toMatchObject({ valorUnitario: 120, precoCusto: 80 });
  expect(records.get(jam.id!)).toMatchObject({ valorUnitario: 99.9 });
});

it("batches are lines of their own; they take up the stock that is there already, and come once", async () => {
  const bring = (...lines: string[]) =>
    companies.call<ImportResponseJson>(context, "POST", "/produtos/import", {
      fileString: lines.join("\n"),
      fileName: "lotes.csv",
    });
  await bring("Produto;Cód.;Estoque", "Vermífugo;70;10");
  const file = [
    "Produto;Cód.;Qtde.;Lote;Validade",
    "Vermífugo;70;6;A1;31/03/2031",
    "Vermífugo;70;4;A2;30/04/2031",
    "Vacina;71;5;;30/04/2031",
    "Vacina;71;;B2;",
    "Vacina;71;2;B3;31/05/2031",
  ];
  expect(await bring(...file)).toMatchObject({
    created: 1,
    updated: 3,
    failed: 1,
    errorGroup: { errors: [{ product: "Linha 5 (Vacina)", reason: "Falta a quantidade do lote." }] },
  });
  expect(await bring(...file)).toMatchObject({ created: 0, updated: 0, unchanged: 4 });
  // The batches of 6 and 4 take up the 10 that were there instead of raising them to 20. Vacina
  // had no stock before, so its 5 and 2 make 7.
  expect([find("Vermífugo"), find("Vacina")]).toMatchObject([
    { quantidadeEstoqueTotal: 10, hasBatchControl: true },
    { quantidadeEstoqueTotal: 7 },
  ]);
  expect(
    context
      .records(BatchSchema)
      .list({ orderBy: [{ fieldName: "quantity" }] })
      .map(({ quantity }) => quantity),
  ).toEqual([2, 4, 5, 6]);
});

it("a wrong expiry day is corrected by the file that comes again, and doubles no batch", async () => {
  const bring = (day: string, batchNumber = "") =>
    companies.call<ImportResponseJson>(context, "POST", "/produtos/import", {
      fileString: `Produto;Qtde.;Lote;Validade\nIogurte;20;L1;${day}\nRicota;10;${batchNumber};${day}`,
      overwriteIfExists: true,
    });
  await bring("05/04/2031");
  // Ricota was imported without a batch number, so the number is read from its record to be given
  // back to the import below.
  const [{ batchNumber }] = context.records(BatchSchema).list({ match: { productId: find("Ricota").id } });
  // L1 is found by its number and gets the new day. Ricota's line has no number and another day
  // than the stored one, so nothing ties it to its batch, and it fails rather than adding a second
  // 10.
  expect(await bring("04/05/2031")).toMatchObject({ updated: 1, failed: 1 });
  // With its number the Ricota batch is found and corrected; L1 already has the right day, so one
  // update is counted.
  expect(await bring("04/05/2031", batchNumber)).toMatchObject({ updated: 1, failed: 0 });
  expect([find("Iogurte"), find("Ricota")].map(({ quantidadeEstoqueTotal }) => quantidadeEstoqueTotal)).toEqual([
    20, 10,
  ]);
  const days = context.records(BatchSchema).list({ match: { productId: [find("Iogurte").id!, find("Ricota").id!] } });
  expect(days.map(({ expirationDate }) => expirationDate!.slice(0, 10))).toEqual(["2031-05-04", "2031-05-04"]);
});

it("an exact code wins; one that lost its zeros means a product only if no other could be meant", async () => {
  const bring = async (...lines: string[]) => {
    const { created, errorGroup } = await companies.call<ImportResponseJson>(context, "POST", "/produtos/import", {
      fileString: lines.join("\n"),
      overwriteIfExists: true,
    });
    return [created, errorGroup!.errors!.map(({ reason }) => reason)];
  };
  const price = (nome: string) => find(nome).valorUnitario;
  await bring(
    "Nome;Código;EAN;Preço",
    "Linha azul;00301;;1",
    "Linha verde;301;;2",
    "Linha preta;302;301;3",
    "Agulha;00401;;4",
    "Dedal;0402;;5",
    "Botão;00402;;6",
  );
  // 301 is exactly the green one's code, so neither 00301 nor the barcode 301 of the black one is
  // touched. 401 can only mean 00401. 402 could be 0402 or 00402, so that line fails and both keep
  // their prices.
  expect(await bring("Código;Preço", "301;20", "00301;10", "401;40", "402;50")).toEqual([
    0,
    ["Há mais de um produto com este código, a não ser pelos zeros: 00402, 0402."],
  ]);
  expect(["Linha azul", "Linha verde", "Linha preta", "Agulha", "Dedal", "Botão"].map(price)).toEqual([
    10, 20, 3, 40, 5, 6,
  ]);
  // With a name, the code of another product is a new product's.
  expect(await bring("Nome;Código;Preço", "Fita;401;7", "Dedal;402;51")).toEqual([1, []]);
  expect(["Agulha", "Fita", "Dedal"].map(price)).toEqual([40, 7, 51]);
});

it("checking lets others go on, and says the same as the import", async () => {
  // The second line has no name and relies on the product that the first would create, so a check
  // has to remember what it hasn't stored. Guia has the code of Coleira under another name and
  // fails.
  const fileString = [
    "Produto;Cód.;Qtde.;Lote;Categoria",
    "Ração;801;5;R1;Pet",
    ";801;6;R2;",
    "Coleira;802;3;;Pet",
    "Guia;802;1;;Pet",
  ].join("\n");
  const bring = (validateOnly: boolean) =>
    companies.call<ImportResponseJson>(context, "POST", "/produtos/import", {
      fileString,
      validateOnly,
      importCategoria: true,
    });
  // Each line is a turn of its own.
  let now = 0;
  const clock = vi.spyOn(performance, "now").mockImplementation(() => (now += 1000));
  const checked = await bring(true);
  clock.mockRestore();
  // Neither the products nor the category Pet may be there after the check, even though it paused
  // between lines.
  expect([
    records.list({ match: { codigoProduto: ["801", "802"] } }),
    context.records(CategoriaSchema).list({ match: { nome: "Pet" } }),
  ]).toEqual([[], []]);
  expect(checked).toMatchObject({ created: 2, updated: 1, failed: 1 });
  // Compares the whole answer, so the reasons have to be the same as well as the counts.
  expect(await bring(false)).toEqual(checked);
});

describe("label pages", () => {
  // The first listing already brings the four models of the system, so adding the examples
  // afterwards must leave the same four names.
  it("have each of the system's models once, also when the company tries the examples later", async () => {
    const names = async () =>
      (await companies.call<ListResponseJson>(context, "POST", "/etiquetas/list")).etiquetaList!.map(
        ({ nome }) => nome,
      );
    const before = await names();
    addExamples(context, "small");
    expect([before.length, await names()]).toEqual([4, before]);
  });

  it("by the system's models are brought up to date, while a company that offers one no more keeps it put away", async () => {
    const labels = context.records(EtiquetaSchema);
    // Keeps the model as it was before the update, so its template can be compared once the
    // listing has restored it. Only the template is restored; disponivel is the company's own
    // choice and stays false.
    const [first] = labels.list({ match: { registroPadrao: true } });
    labels.update(first!.id!, { ...first, template: "antes", disponivel: false });
    await companies.call(context, "POST", "/etiquetas/list");
    expect(labels.get(first!.id!)).toMatchObject({ template: first!.template, disponivel: false });
  });

  const template = writeTemplate({
    fields: [
      { src: "Nome", tipo: "texto" },
      { src: "Codigo", tipo: "barra" },
      { src: "Preco", tipo: "preco" },
    ],
    colunas: 3,
    width: 100,
    height: 30,
  });

  // Eight labels in three columns make lines of 3, 3 and 2. Each column gets a third of the width
  // of 100, written as 33.3mm.
  it("hold eight labels in three lines, and no markup of the data", () => {
    const rows = Array.from({ length: 8 }, (_, index) => ({ Nome: `<b>${index}</b>`, Codigo: "1", Preco: 1234.5 }));
    const html = fillTemplate(template, rows, 3);
    expect(html.match(/class="linha"/g)).toHaveLength(3);
    expect(html.match(/class="etiqueta"/g)).toHaveLength(8);
    expect(html).toContain("&#60;b&#62;7&#60;/b&#62;");
    expect(html).toContain("R$ 1.234,50");
    expect(html).toContain("width: 33.3mm");
  });

  // Rounded to cents this price would read 0,03, so the four decimals have to stay.
  it("show prices below a cent as they are", () => {
    expect(fillTemplate(template, [{ Nome: "Parafuso", Codigo: "1", Preco: 0.0349 }], 1)).toContain("R$ 0,0349");
  });

  // These are a method on a field, a call of another template, a range without an end and an end
  // without a range. Each must fail with a message that speaks of the model.
  it.each(["{{ $etq.Nome.Length }}", '{{ template "x" }}', "{{ range . }}", "{{ end }}"])("refuse %s", (action) => {
    expect(() => fillTemplate(action, [{ Nome: "a" }], 1)).toThrow(/modelo/);
  });

  it("refuse a page that repeats all labels for each of them, or has no end", async () => {
    const many = Array.from({ length: 70 }, () => ({ Nome: "a" }));
    // Makes one range over the lines and then nests the given number of ranges over the same line.
    // The extra end closes the outer one.
    const inEach = (ranges: number) =>
      `${"{{range $line := .}}"}${"{{range $etq := $line}}".repeat(ranges)}x${"{{end}}".repeat(ranges + 1)}`;
    // With 70 columns the 70 labels stand in one line, so two nested ranges write 70 × 70 = 4900
    // letters, which is still allowed.
    expect(fillTemplate(inEach(2), many, 70)).toBe("x".repeat(70 ** 2));
    const fill = () => {
      // Five nested ranges would write 70 to the fifth, over 1.6 billion letters, so the filling
      // has to stop on the way and not after the fact.
      expect(() => fillTemplate(inEach(5), many, 70)).toThrow("repete demais");
      // Openings that are never closed come out as plain text, two characters for each of the
      // 300,000. Searching the rest of the text anew for every one of them would exceed the bound
      // below.
      expect(fillTemplate("{{".repeat(300_000), many, 70)).toHaveLength(600_000);
    };
    expect(await effort(fill)).toBeLessThan(50);
  });
});

it("scales get lines of fixed length, and products that do not fit are named", () => {
  const cheese: ProdutoJson = { nome: "Queijo coalho açaí", codigoProduto: "17", valorUnitario: 58.9, un: "KG" };
  // The code is filled with zeros to six digits, the name loses its accents and is padded with
  // spaces, the price stands in cents as 0005890, and the 5 days close the line as 005.
  expect(scaleLine(cheese, { diasValidade: 5 })).toBe("000017PQUEIJO COALHO ACAI    0005890005");
  // The other format places the fields differently: the code 000017 comes after three digits,
  // followed by the price in six digits and the days in three.
  expect(scaleLine(cheese, { formato: "ITENSMGV.TXT", diasValidade: 5 }).slice(0, 18)).toBe("010000017005890005");
  // What costs R$ 0,06 a gram is R$ 60,00 a kilo on the scale.
  expect(scaleLine({ ...cheese, un: "G", valorUnitario: 0.06 }, {})).toContain("0006000");
  // A fault is a text for the user, and undefined means that the product fits. A code with letters
  // and a price of zero are both refused.
  expect(scaleFault({ ...cheese, codigoProduto: "A1" }, {})).toMatch(/não é um número/);
  expect(scaleFault({ ...cheese, valorUnitario: 0 }, {})).toMatch(/preço/);
  expect(scaleFault(cheese, {})).toBeUndefined();
});
