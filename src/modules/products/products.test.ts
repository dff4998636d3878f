// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { describe, expect, it, vi } from "vitest";
import type { ProdutoJson } from "#schema/produto/produto_pb.js";
import { type Command, menuOf } from "@/core/commands";
import marketplace from "@/modules/marketplace/module";
import purchasing from "@/modules/purchasing/module";
import stock from "@/modules/stock/module";
import { productActions, productGroups } from "./actions";
import { buildAiHints } from "./aiHints";
import { changePart } from "./composition";
import { getNullData, getResumoAlteracoes, pedidoDeAlteracao, voltaDoAumento } from "./dialogs/bulkChange";
import { keepScaleOptions, readScaleOptions } from "./dialogs/scaleOptions";
import { MISSING, namesIn, newCombinations, ownRows, TWICE, type VariationRow, withRow } from "./form/variationRows";
import { fieldStyle } from "./labels/layout";
import { countLabels, labelRow, labelRows, repeatRows } from "./labels/rows";
import { dadosDetalheProduto, posicaoPreview } from "./preview";
import { calculaPrecos, inputsOfNoteItem, inputsOfProduct, perguntaVariacao } from "./calculator";
import { fieldsFor, readConfig, writeTemplate } from "./shared/labelTemplate";
import { productListRequest } from "./listRequest";
import { ProdutoService } from "./shared/ProdutoService";
import { normalizeProduct } from "./record";
import { htmlLocalizacaoEstoque } from "./shared/stockPlace";
import type { ProductSubject } from "./shared/ProductSubject";
import { byTemplate, combinationKey } from "./shared/variations";
import { alertaQuantidade, comLocalizacao, indicadoresPreco, montaLinhasDeEstoque } from "./stock";

describe("the list asks", () => {
  it("for fuels, and leaves the caller's filter alone", () => {
    const filter = { combustivel: true, limit: 200 };
    expect(productListRequest(filter)).toEqual({
      filter: { limit: 200, conditions: [{ fieldName: "codigoAnp", operator: "NOT_NULL" }] },
    });
    expect(filter).toEqual({ combustivel: true, limit: 200 });
  });

  it("page by page, but for all products that are named", () => {
    expect(productListRequest({ filter: { main: "mel", composto: true }, includeVariationChildren: false }, 3)).toEqual(
      {
        filter: {
          main: "mel",
          page: 3,
          limit: 50,
          conditions: [{ fieldName: "composto", operator: "EQUALS", value: "true" }],
        },
        includeVariationChildren: false,
      },
    );
    expect(productListRequest({ ids: ["a"] })).toEqual({ filter: { ids: ["a"] }, ids: ["a"] });
  });
});

it("the single reference of older records moves among the others", () => {
  expect(normalizeProduct({ codes: [], codigoReferencia: "A1" })).toMatchObject({
    codes: ["A1"],
    codigoReferencia: "",
  });
  expect(normalizeProduct({ codes: ["B2"], codigoReferencia: "A1" })).toMatchObject({
    codes: ["B2"],
    codigoReferencia: "",
  });
});

it("a recipe sends what a part costs only where somebody has typed it", () => {
  const service = new ProdutoService();
  service.setRecord({
    id: "pao",
    composicao: [
      { id: "1", valorUnitario: 4 },
      { id: "2", valorUnitario: 7 },
    ],
  });
  const [flour, salt] = service.record.composicao!;
  service.record.composicao = [
    { ...flour, quantidade: 3 },
    { ...salt, valorUnitario: 0 },
    { id: "3", valorUnitario: 4 },
  ];
  const costs = ({ composicao }: ProdutoJson) => composicao!.map(({ valorUnitario }) => valorUnitario);
  expect(costs(service.prepareRecord(service.record))).toEqual([undefined, 0, 4]);
  // A copy has nothing to stay as it is.
  service.cloneRecord();
  expect(costs(service.prepareRecord(service.record))).toEqual([4, 0, 4]);
});

describe("stock", () => {
  it("has a line for each location, also for one that is no longer registered", () => {
    const product = {
      estoquesList: [{ estoqueNome: "Antigo", quantidade: 2 }],
      localizacoes: [{ estoqueNome: "Loja", localizacao: "A-12" }],
    };
    const lines = montaLinhasDeEstoque(product, [{ nome: "Loja" }, { nome: "Galpão" }]);
    expect(lines.map(({ id, quantidade, localizacao }) => [id, quantidade, localizacao])).toEqual([
      ["Loja", 0, "A-12"],
      ["Galpão", 0, ""],
      ["Antigo", 2, ""],
    ]);
    expect(comLocalizacao(product.localizacoes, "Loja", "  ")).toEqual([]);
  });

  it("gives alarm only against a limit that is set", () => {
    const empty = { quantidadeEstoqueTotal: 0, quantidadeMinima: 0 };
    expect(
      ["menorZero", "igualZero", "menorIgualMinima", "outro"].map((kind) => alertaQuantidade(empty, kind)),
    ).toEqual([false, true, false, false]);
  });

  it("shows places as text", () => {
    expect(htmlLocalizacaoEstoque({ localizacoes: [{ estoqueNome: "Loja", localizacao: "<b>A</b>" }] })).toContain(
      "&lt;b&gt;A&lt;/b&gt;",
    );
  });
});

it("a price tells what it earns", () => {
  expect(indicadoresPreco({ valorUnitario: 130, precoCusto: 100 })).toMatchObject({
    markup: "1,30×",
    margemLucro: "30,00%",
    margemVenda: "23,08%",
    lucro: "R$ 30,00",
  });
  expect(indicadoresPreco({ valorUnitario: 130 })).toBeUndefined();
});

describe("a part of the composition", () => {
  const item = { nome: "Queijo", un: "KG", quantidade: 2, valorUnitario: 10 };
  it.each([
    [{ quantidade: 500, un: "G" }, 0.5, false],
    [{ un: "G" }, 2, false],
    [{ quantidade: 3, un: "UN" }, 3, true],
  ])("%o", (changes, quantity, isWarned) => {
    const { item: next, warning } = changePart(item, changes);
    expect([next.quantidade, next.un, next.total, Boolean(warning)]).toEqual([quantity, "KG", quantity * 10, isWarned]);
  });
});

describe("variations", () => {
  const values = { Cor: "Azul", Tamanho: "M" };
  const key = combinationKey(values);
  const row: VariationRow = {
    key,
    id: "1",
    active: true,
    sku: "A",
    quantity: 5,
    valorUnitario: 10,
    attributes: values,
  };
  const known = {
    variations: { [key]: { id: "1", attributes: values, sku: "A", quantity: 5 } },
    rows: [row],
    attributes: ["Cor", "Tamanho"],
  };

  it("move to their new combination with their id, and send only a quantity that was counted", () => {
    const moved = withRow({ ...known, key, row: { ...row, sku: "", attributes: { Cor: "Azul", Tamanho: "G" } } });
    expect(Object.values(moved)).toEqual([expect.objectContaining({ id: "1", sku: "A", displayName: "Azul, G" })]);
    expect(Object.values(moved)[0]).not.toHaveProperty("quantity");
    expect(Object.values(withRow({ ...known, key, row: { ...row, quantity: 0 } }))[0]).toMatchObject({ quantity: 0 });
  });

  it("are shown from the product itself to whoever may not read in what it varies", () => {
    const family = {
      [key]: { id: "1", attributes: values, sku: "A", quantity: 5 },
      b: { attributes: { Cor: "Preto" } },
    };
    expect(namesIn(family)).toEqual(["Cor", "Tamanho"]);
    expect(ownRows(family)).toMatchObject([
      { key, sku: "A", quantity: 5, attributes: values },
      { attributes: { Cor: "Preto" } },
    ]);
  });

  it("are found under the combination that somebody gave them meanwhile", () => {
    const renamed = { other: { id: "1", attributes: { Cor: "Azul", Tamanho: "GG" } } };
    expect(Object.keys(withRow({ ...known, variations: renamed, key, row }))).toEqual([key]);
  });

  it("are complete, and there once", () => {
    expect(withRow({ ...known, row: { key: "", attributes: { Cor: "Azul" } } })).toBe(MISSING);
    expect(withRow({ ...known, row: { key: "", attributes: { Cor: "azul", Tamanho: "m" } } })).toBe(TWICE);
  });

  it("make a whole grid without those that are there, each with a code of its own", () => {
    const chosen = { Cor: ["Azul", "Preto"], Tamanho: ["P", "M"] };
    const made = newCombinations({
      chosen,
      variations: { [key]: { id: "1", attributes: values, sku: "C1-4" } },
      code: "C1",
    });
    expect(Object.values(made).map(({ displayName, sku }) => [displayName, sku])).toEqual([
      ["Azul, P", "C1-5"],
      ["Preto, P", "C1-6"],
      ["Preto, M", "C1-7"],
    ]);
    expect(newCombinations({ chosen: { Cor: ["Azul"], Tamanho: [] } })).toEqual({});
  });
});

describe("the calculator", () => {
  it("takes what a record lacks from its category and the company", () => {
    const product = { precoUltimaCompra: 2, margemLucroAprazo: 5 };
    const { inputs } = inputsOfProduct(
      product,
      { margemComissao: 3, margemLucroPadrao: 35, margemLucroCategoria: 30, aliqIcmsCalcDif: 4 },
      { icms: 0, ipi: 0 },
    );
    expect(inputs).toMatchObject({ custo: 2, comissao: 3, margemLucro: 30, margemAprazo: 5, diferencaAliquota: 0.08 });
    // 0 was typed there.
    expect(
      inputsOfProduct({ ...product, custoDiferencaAliquota: 0 }, { aliqIcmsCalcDif: 4 }, { icms: 0, ipi: 0 }).inputs
        .diferencaAliquota,
    ).toBe(0);
    expect(inputsOfNoteItem({ valorUnitario: 8, custoUnitario: 9 }, {}, 7).inputs.custo).toBe(7);
  });

  it("keeps credit and wholesale as far from the cash price as they are, and adds no profit a second time", () => {
    const proposed = (product: ProdutoJson) => {
      const { inputs } = inputsOfProduct({ precoCusto: 10, margemLucro: 50, ...product }, {}, { icms: 0, ipi: 0 });
      return Object.values(calculaPrecos(inputs));
    };
    expect(proposed({ valorUnitario: 20 })).toEqual([15, 15, 15]);
    expect(proposed({ valorUnitario: 20, precoVendaAprazo: 22, precoVendaAtacado: 18 })).toEqual([15, 16.5, 13.5]);
    expect(proposed({ valorUnitario: 20, precoVendaAprazo: 22, margemLucroAprazo: 4 })).toEqual([15, 15.6, 15]);
  });

  it("asks before prices that move far", () => {
    expect(perguntaVariacao([-40, 10, 5])).toContain("variação de -40,0% sobre");
    expect(perguntaVariacao([20, undefined, -3])).toBeUndefined();
  });
});

describe("the joint change", () => {
  it("sends what its summary shows", () => {
    const changes = getNullData();
    Object.assign(changes.reprecificacao, { margemLucro: 0, margemCusto: 0 });
    expect(getResumoAlteracoes(changes)).toEqual(["Margem sobre o custo: 0%"]);
    expect(pedidoDeAlteracao(changes).reprecificacao).toEqual({ recalcularPrecos: false, margemCusto: 0 });
    Object.assign(changes.reprecificacao, { margemLucro: 30, margemSobreVenda: 20 });
    expect(getResumoAlteracoes(changes)[0]).toBe("Margem de lucro: 30%");
    expect(pedidoDeAlteracao(changes).reprecificacao).not.toHaveProperty("margemSobreVenda");
  });
});

describe("the preview card", () => {
  it("shows each photo once, and what one unit is made of", () => {
    const media = [{ url: "a.png" }, { url: "b.mp4", mediaType: "VIDEO" as const }];
    const product = {
      primaryMedia: { url: "a.png" },
      media,
      descricao: "<p>Um</p><p>Dois</p>",
      composto: true,
      rendimento: 4,
      composicao: [{ nome: "Café", quantidade: 2, valorUnitario: 10 }],
    };
    expect(dadosDetalheProduto(product)).toMatchObject({
      fotos: ["a.png"],
      descricao: "Um\nDois",
      composicao: [{ quantidade: 0.5, valor: 5 }],
      composicaoTotal: 5,
    });
  });

  it("stays in the window", () => {
    const window = { width: 1000, height: 800 };
    expect(posicaoPreview({ photos: 1, expanded: false, window })).toMatchObject({ left: 616, top: 80, height: 480 });
    expect(posicaoPreview({ photos: 0, expanded: true, window }).width).toBe(560);
  });
});

describe("the menu", () => {
  const own = productActions({ labels: vi.fn(), alteraProdutos: vi.fn(), alteraPrecos: vi.fn(), filter: () => ({}) });
  const subject = {
    produtos: [],
    isSelection: false,
    inDetail: true,
    may: () => true,
  } as unknown as ProductSubject;
  const foreign = [stock, purchasing, marketplace].flatMap(
    ({ commands }) => commands!.Produto as unknown as Command<ProductSubject>[],
  );
  const menu = (more: Partial<ProductSubject>) => menuOf([...own, ...foreign], { ...subject, ...more }, productGroups);
  const commands = (more: Partial<ProductSubject>) => menu(more).map(({ cmd }) => cmd);

  it("offers only what the user may do, and nothing for one product to several", () => {
    setActivePinia(createPinia());
    expect(commands({ may: () => false })).toEqual([
      "_header_impress_o",
      "imprimirEtiquetas",
      "_header_em_lote",
      "alteracaoConjunta",
    ]);
    expect(commands({ product: { id: "1" }, mayMove: true }).slice(0, 5)).toEqual([
      "_header_movimenta_es",
      "ajusteEstoque",
      "movimentoEstoque",
      "_header_hist_rico",
      "historicoCompras",
    ]);
    expect(commands({})).not.toContain("ajusteEstoque");
    const many = menu({ product: { id: "1" }, mayMove: true, isSelection: true });
    expect(many.filter(({ disabled }) => disabled).map(({ cmd }) => cmd)).toEqual([
      "ajusteEstoque",
      "movimentoEstoque",
      "historicoCompras",
      "publicarMarketplace",
    ]);
  });
});

describe("labels", () => {
  it("carry a code that can be scanned, and are counted", () => {
    const rows = [
      labelRow({ id: "1", codigoProduto: "7", codes: ["R1"], valorUnitario: 5 }),
      { ...labelRow({ id: "2" }), QtdeEtiqueta: 5 },
    ];
    expect(rows[0]).toMatchObject({ Codigo: "7", CodigoReferencia: "R1", Preco: 5, PrecoAvista: "R$ 5,00" });
    expect([countLabels(rows), repeatRows(rows).length]).toEqual([6, 6]);
  });

  it("show on credit what the till charges, also after the cash price has risen alone", () => {
    const prices = [{}, { precoVendaAprazo: 11 }, { precoVendaAprazo: 15 }].map((more) =>
      labelRow({ valorUnitario: 12, ...more }),
    );
    expect(prices.map(({ PrecoAprazo }) => PrecoAprazo)).toEqual(["R$ 12,00", "R$ 12,00", "R$ 15,00"]);
  });

  it("show what the till charges where goods usually are sold on credit, with less for cash", () => {
    const product = { valorUnitario: 100, precoVendaAprazo: 110, variations: { m: { id: "m" } } };
    for (const row of [labelRow(product, "aprazo"), ...labelRows(product, "aprazo")])
      expect(row).toMatchObject({ Preco: 110, PrecoVenda: "R$ 110,00", PrecoAvista: "R$ 100,00" });
  });

  it("tell the variations of a product apart", () => {
    const variations = {
      m: { id: "m", displayName: "M", sku: "C1-1", quantity: 3 },
      g: { id: "g", displayName: "G", barcode: "789", valorUnitario: 70 },
      old: { id: "old", active: false },
    };
    const rows = labelRows({
      id: "1",
      nome: "Camiseta",
      codigoProduto: "C1",
      codigoBarra: "1",
      valorUnitario: 60,
      variations,
    });
    expect(rows.map(({ id, Nome, Codigo, Preco, Estoque }) => [id, Nome, Codigo, Preco, Estoque])).toEqual([
      ["m", "Camiseta - M", "C1-1", 60, 3],
      ["g", "Camiseta - G", "789", 70, 0],
    ]);
  });

  it("find the fields again that wrote their page", () => {
    const fields = fieldsFor(["nome", "codigo", "preco"]);
    expect(readConfig(writeTemplate({ fields, colunas: "x", width: 100, height: 30 }))).toEqual(fields);
    expect(fieldsFor([])).toEqual([{ src: "Nome", tipo: "texto", align: "center", size: "md", bold: true }]);
  });

  it("have readable texts on the designer", () => {
    expect(fieldStyle({ tipo: "texto", cfg: { numeroFonte: "", multiplicadorVertical: null } })).toMatchObject({
      left: "0px",
      fontSize: "9px",
    });
    expect(fieldStyle({ tipo: "barra", cfg: { alturaCodBarras: 0 } }, 4)).toMatchObject({ height: "40px" });
  });
});

it("what an AI is told of a product holds no markup", () => {
  expect(buildAiHints({ nome: "Café", descricao: "<p></p>" }, "aplicacao")).toEqual({ Produto: "Café" });
  expect(buildAiHints({ nome: "Café", descricao: "<p>Torrado</p>" }, "metaTitle")).toEqual({
    Produto: "Café",
    "Descrição completa": "Torrado",
  });
});

it("the scale's options start anew where the device remembers nonsense", () => {
  localStorage.setItem("cargaBalanca/opcoes", "{");
  expect(readScaleOptions()).toEqual({ formato: "ITENS.CAD", diasValidade: 1 });
  keepScaleOptions({ formato: "ITENSMGV.TXT", diasValidade: 1 });
  expect(readScaleOptions()).toEqual({ formato: "ITENSMGV.TXT", diasValidade: 1 });
});

it("puts sizes that were typed by hand behind those of the template, by number", () => {
  const compare = byTemplate([{ name: "Tamanho", values: ["P", "M"] }]);
  const sizes = ["39", "9", "M", "38", "P", "GG"].map((Tamanho) => ({ Tamanho }));
  expect(sizes.toSorted(compare).map(({ Tamanho }) => Tamanho)).toEqual(["P", "M", "9", "38", "39", "GG"]);
});

it("whoever takes 30% off reads what brings prices back that had risen by 30%", () => {
  expect(voltaDoAumento(-30)).toBe("Desfaz um aumento de 42,86%. Para desfazer um de 30%, informe -23,0769%.");
  expect(voltaDoAumento(-23.0769)).toBe("Desfaz um aumento de 30%.");
  expect(voltaDoAumento(30)).toBe("");
});
