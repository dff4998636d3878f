/** Sample of a shop with regional goods: generated products with valid barcodes, and matching costs and margins. */
import { CategoriaSchema } from "#schema/categoria/categoria_pb.js";
import { EstoqueSchema } from "#schema/estoque/estoque_pb.js";
import { FabricanteSchema } from "#schema/fabricante/fabricante_pb.js";
import { GrupoPessoaSchema } from "#schema/grupopessoa/grupopessoa_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { TabelaPrecoSchema } from "#schema/tabelapreco/tabelapreco_pb.js";
import { VariationSchema } from "#schema/variation/variation_pb.js";
import { round } from "../../../src/core/money/money.ts";
import { eanDigit } from "../../../src/modules/products/shared/barcodes.ts";
import { combinationKey } from "../../../src/modules/products/shared/variations.ts";
import type { Context } from "../../core/context.ts";
import { makeDice, type Dice } from "../../core/samples/dice.ts";
import { settleFamily } from "./family.ts";
import { moveStock } from "../stock/shared/moveStock.ts";
import type { Sample } from "../../core/samples/samples.ts";
import { isFuelStation } from "../forecourt/shared/trade.ts";
import { isOptician } from "../optics/shared/trade.ts";

/**
 * The restaurant price table in addTables looks up the group "Bares e restaurantes", so groups
 * have to be there first; without that group the table is left out.
 */
export const after = ["grupoPessoa"];

/**
 * Splits the comma lists used below for kinds and makers. A single kind or maker therefore cannot
 * contain a comma, while spaces around it do not matter.
 */
const split = (text: string) => text.split(",").map((part) => part.trim());

/** Size of a package: its text, and its price in proportion to the full measure. */
type Size = [label: string, share: number, weight?: number];
/**
 * The label "kg" is also a marker: fill compares it literally, sells such a product by the kilo
 * and leaves the size out of its name. Another spelling would turn it into a product sold by the
 * piece. The missing weight becomes 0 in fill.
 */
const byWeight: Size[] = [["kg", 1]];
/**
 * Prices are given per kilo here, and the piece costs slightly more in proportion: at 74.9 per
 * kilo, half a kilo starts from 74.9 * 0.54 = 40.45 instead of 37.45.
 */
const cheese: Size[] = [
  ["kg", 1],
  ["peça 500 g", 0.54, 0.5],
];
/**
 * The full measure with share 1 is the 500 g package, so the price in a line is the price of 500 g
 * and not of a kilo.
 */
const coffee: Size[] = [
  ["250 g", 0.55, 0.25],
  ["500 g", 1, 0.5],
];
const jar: Size[] = [
  ["250 g", 0.6, 0.25],
  ["600 g", 1, 0.6],
];
const bag: Size[] = [
  ["200 g", 0.6, 0.2],
  ["400 g", 1, 0.4],
];
const bottle: Size[] = [["750 ml", 1, 1.3]];
const spirit: Size[] = [
  ["50 ml", 0.16, 0.1],
  ["700 ml", 1, 1.2],
];
const beer: Size[] = [
  ["355 ml", 0.65, 0.4],
  ["600 ml", 1, 1],
];
/**
 * For goods without a size. The empty label is filtered out when fill joins the parts of the name,
 * so no gap remains in it.
 */
const single: Size[] = [["", 1]];

/**
 * One kind of goods, from which fill makes a product for each combination of maker, kind and size.
 * Queijo Canastra with 3 makers, 3 kinds and 2 sizes gives 18 products.
 */
interface Line {
  name: string;
  /**
   * Comma list, taken apart by split. Each part goes into the product name right after the name of
   * the line.
   */
  kinds: string;
  ncm: string;
  /**
   * The order counts when only a few products are wanted, since fill takes the sizes from first to
   * last.
   */
  sizes: Size[];
  /** Price of the full measure. */
  price: number;
}

/**
 * A category with its goods. Its margin serves both as the default margin of the category and for
 * the costs of its products.
 */
interface Section {
  category: string;
  /** Margin on the cost in percent. */
  margin: number;
  /**
   * Comma list whose order sets prices: each further maker is 8% of the base price dearer than the
   * one before, so the third one starts at 116%.
   */
  makers: string;
  /**
   * Must not be empty, because fill takes the NCM of the category from the first line.
   */
  lines: Line[];
}

const line = (name: string, kinds: string, ncm: string, sizes: Size[], price: number): Line => ({
  name,
  kinds,
  ncm,
  sizes,
  price,
});

/**
 * The order matters: the small sample takes only the first five sections, and from each only the
 * first products. Names are also looked up elsewhere: addSpecials relies on the categories
 * "Queijos" and "Cafés", on two of the makers, and on the beginnings of some product names.
 */
const sections: Section[] = [
  {
    category: "Queijos",
    margin: 30,
    makers: "Queijaria Boa Vista, Fazenda Pedra Menina, Laticínios Vale Verde",
    lines: [
      line("Queijo Canastra", "fresco, meia cura, curado", "04069020", cheese, 74.9),
      line("Queijo do Serro", "meia cura, curado", "04069020", cheese, 69.9),
      line("Queijo coalho", "natural, com orégano", "04069020", cheese, 58.9),
      line("Muçarela", "em barra, de búfala", "04061010", byWeight, 52.9),
      line("Parmesão", "6 meses, 12 meses", "04069010", cheese, 119.9),
      line("Requeijão de corte", "tradicional, com raspa", "04061090", byWeight, 64.9),
    ],
  },
  {
    category: "Cafés",
    margin: 40,
    makers: "Torrefação Três Ladeiras, Café Mirante, Café Lavoura",
    lines: [
      line("Café torrado em grãos", "clássico, bourbon amarelo, catuaí vermelho, microlote", "09012100", coffee, 54.9),
      line("Café torrado e moído", "tradicional, extraforte, gourmet, orgânico", "09012100", coffee, 38.9),
      line("Café em cápsulas", "suave, intenso, descafeinado", "09012100", [["10 un.", 1, 0.08]], 24.9),
    ],
  },
  {
    category: "Méis e própolis",
    margin: 45,
    makers: "Apiário Flor do Campo, Mel da Mantiqueira",
    lines: [
      line("Mel", "silvestre, de laranjeira, de eucalipto, de assa-peixe, de cipó-uva", "04090000", jar, 42.9),
      line("Mel com favo", "silvestre, de laranjeira", "04090000", [["300 g", 1, 0.3]], 39.9),
      line("Extrato de própolis", "verde, marrom", "21069030", [["30 ml", 1, 0.06]], 34.9),
    ],
  },
  {
    category: "Doces e compotas",
    margin: 50,
    makers: "Doces da Tia Nena, Tacho de Cobre, Compotas da Fazenda",
    lines: [
      line("Doce de leite", "cremoso, com coco, com café, em barra", "19019020", jar, 32.9),
      line("Goiabada", "cascão, cremosa, com pimenta", "20079990", jar, 27.9),
      line("Geleia", "de jabuticaba, de morango, de amora, de pimenta", "20079910", [["220 g", 1, 0.22]], 24.9),
      line("Compota", "de figo, de laranja-da-terra, de pêssego", "20089900", [["450 g", 1, 0.45]], 31.9),
      line("Rapadura", "tradicional, com amendoim", "17011300", [["400 g", 1, 0.4]], 14.9),
    ],
  },
  {
    category: "Vinhos e espumantes",
    margin: 45,
    makers: "Vinícola Alto da Serra, Vinhos Campo Largo, Vinícola Três Barras",
    lines: [
      line("Vinho tinto", "syrah, cabernet sauvignon, merlot, tannat, de mesa suave", "22042100", bottle, 89.9),
      line("Vinho branco", "sauvignon blanc, chardonnay, moscato", "22042100", bottle, 79.9),
      line("Vinho rosé", "syrah, merlot", "22042100", bottle, 74.9),
      line("Espumante", "brut, demi-sec, moscatel, nature", "22041090", bottle, 84.9),
    ],
  },
  {
    category: "Cachaças e licores",
    margin: 45,
    makers: "Alambique Pedra Branca, Engenho do Ribeirão",
    lines: [
      line("Cachaça", "prata, carvalho, amburana, jequitibá, extra premium", "22084000", spirit, 94.9),
      line("Licor", "de jabuticaba, de pequi, de doce de leite, de café", "22087000", spirit, 64.9),
    ],
  },
  {
    category: "Cervejas artesanais",
    margin: 35,
    makers: "Cervejaria Ladeira, Cervejaria Serra Fria, Cervejaria do Largo",
    lines: [
      line("Cerveja", "pilsen, IPA, APA, weiss, stout, red ale, com rapadura, session IPA", "22030000", beer, 26.9),
    ],
  },
  {
    category: "Biscoitos e quitandas",
    margin: 50,
    makers: "Quitandas Dona Zica, Forno da Praça, Quitutes da Roça",
    lines: [
      line("Biscoito de polvilho", "tradicional, com queijo, doce", "19059020", bag, 19.9),
      line("Rosquinha", "de nata, de leite condensado, de coco, de pinga", "19053100", bag, 21.9),
      line("Broa", "de fubá, de milho com erva-doce", "19059090", bag, 18.9),
      line("Sequilho", "de coco, de limão, de goiabada", "19053100", bag, 22.9),
    ],
  },
  {
    category: "Embutidos e defumados",
    margin: 35,
    makers: "Defumados São Roque, Fazenda Pedra Menina",
    lines: [
      line("Linguiça artesanal", "de pernil, com queijo, apimentada, defumada", "16010000", byWeight, 44.9),
      line(
        "Salame",
        "italiano, com pimenta, com erva-doce",
        "16010000",
        [
          ["kg", 1],
          ["peça 300 g", 0.32, 0.3],
        ],
        99.9,
      ),
      line("Bacon", "em manta, em cubos", "02101200", byWeight, 54.9),
      line("Lombo defumado", "natural, com ervas", "02101900", byWeight, 74.9),
    ],
  },
  {
    category: "Temperos e conservas",
    margin: 55,
    makers: "Sabores do Cerrado, Horta da Serra, Temperos da Feira",
    lines: [
      line("Pimenta em conserva", "biquinho, malagueta, dedo-de-moça, bode", "20019000", [["200 g", 1, 0.2]], 18.9),
      line("Molho de pimenta", "suave, forte, com manga", "21039021", [["150 ml", 1, 0.2]], 16.9),
      line("Tempero seco", "caseiro, com alho, para churrasco, chimichurri", "21039021", [["100 g", 1, 0.1]], 12.9),
      line(
        "Azeite extravirgem",
        "suave, frutado, intenso",
        "15092000",
        [
          ["250 ml", 0.6, 0.4],
          ["500 ml", 1, 0.8],
        ],
        89.9,
      ),
      line("Castanha", "de baru, de caju", "20081900", bag, 46.9),
    ],
  },
  {
    category: "Utensílios e cozinha",
    margin: 60,
    makers: "Ateliê do Barro, Madeiras da Serra",
    lines: [
      line("Caneca esmaltada", "branca, azul, verde, vermelha", "73239400", single, 34.9),
      line("Panela de barro", "pequena, média, grande", "69120000", single, 119.9),
      line("Tábua de madeira", "para queijos, para pães, para churrasco", "44199000", single, 89.9),
      line("Coador de pano", "pequeno, grande", "63079090", single, 12.9),
      line("Colher de pau", "de angelim, de jatobá", "44199000", single, 18.9),
    ],
  },
];

const GIFTS = "Presentes e cestas";

/** Rounds a price to ,90, and derives the cost from the margin. */
function priced(price: number, margin: number): ProdutoJson {
  // Rounds to whole units and takes off 0.1, so 40.45 becomes 39.9. The lower bound of 1.9 keeps
  // very small prices from ending near zero or below it.
  const valorUnitario = Math.max(Math.round(price) - 0.1, 1.9);
  // The margin is a markup on the cost, not a share of the price: 39.9 with a margin of 30 gives
  // 39.9 / 1.3, about 30.69.
  const precoCusto = round(valorUnitario / (1 + margin / 100));
  // The factors 1.05 and 0.9 belong to the percentages 5 and 10 returned further down. Change them
  // together, or the stored prices no longer agree with the stored margins.
  return {
    valorUnitario: round(valorUnitario),
    precoVendaAprazo: round(valorUnitario * 1.05),
    precoVendaAtacado: round(valorUnitario * 0.9),
    precoCusto,
    precoUltimaCompra: precoCusto,
    margemLucro: margin,
    margemLucroAprazo: 5,
    margemDescontoAtacado: 10,
  };
}

/**
 * Counts back from the present moment, so the sample looks equally recent whenever it is created.
 */
const daysAgo = (days: number) => new Date(Date.now() - days * 24 * 60 * 60 * 1000).toISOString();

/**
 * Writes the shop's records and holds what they share: two stock locations, the makers created so
 * far, and a running number. fill goes through a section and calls add for each product, which in
 * turn calls stock. One instance has to serve the whole sample, since a second one would create
 * the locations and makers again.
 */
class Shop {
  private readonly context: Context;
  private readonly dice: Dice;
  private readonly store: string;
  private readonly depot: string;
  /**
   * Ids by name. "Fazenda Pedra Menina" stands in two sections, and through this map both use the
   * same record.
   */
  private readonly makers = new Map<string, string>();
  /**
   * Runs on over all sections and specials. Product code, barcode and shelf are derived from it,
   * so it must not be reset.
   */
  private count = 0;

  constructor(context: Context) {
    this.context = context;
    // The dice depend on the organization's id alone. All draws come from this one instance, so an
    // additional draw in fill shifts the values of the products after it.
    this.dice = makeDice(context.orgId);
    const locations = context.records(EstoqueSchema);
    // Both locations are stored as soon as a Shop is constructed, because stock needs their ids
    // for every movement.
    this.store = locations.create({ nome: "PADRAO", descricao: "Loja" }).id!;
    this.depot = locations.create({ nome: "DEPÓSITO", descricao: "Galpão nos fundos, para caixas fechadas" }).id!;
  }

  maker(nome: string): string {
    // Looks only among the makers this instance has created. A maker of the same name stored
    // earlier is not found here, and a new record is made.
    let id = this.makers.get(nome);
    if (!id) this.makers.set(nome, (id = this.context.records(FabricanteSchema).create({ nome }).id!));
    return id;
  }

  category(nome: string, margemLucroPadrao: number, ncm: string): ProdutoJson {
    // Numbers the category after those already stored: with two present, the new one gets "03".
    const code = String(this.context.records(CategoriaSchema).list().length + 1).padStart(2, "0");
    const { id } = this.context
      .records(CategoriaSchema)
      .create({ code, nome, margemLucroPadrao, ncm, ecommerceAvailable: true });
    // Returns only the reference fields of a product, id and copied name, ready to be spread into
    // each product of the category.
    return { categoriaId: id, categoriaNome: nome };
  }

  /** A valid barcode: country, maker, product, check digit. */
  barcode(): string {
    // Twelve digits, to which the check digit is added as the thirteenth. Number 1 gives 789,
    // 65001 and 0001, then check digit 1: 7896500100011. The maker part repeats after 40 products,
    // but the product part keeps the codes distinct. The length holds as long as count has at most
    // four digits.
    const digits = `789${String(65000 + (this.count % 40)).padStart(5, "0")}${String(this.count).padStart(4, "0")}`;
    return digits + eanDigit(digits);
  }

  add(product: ProdutoJson, quantity: number): ProdutoJson {
    // Find the next free code: the company may still have products of earlier examples.
    do this.count++;
    while (this.context.records(ProdutoSchema).exists({ match: { codigoProduto: String(1000 + this.count) } }));
    // The loop counts up before it tests, so the first candidate is 1001. Only from here on is
    // count settled, and shelf and barcode may use it.
    const codigoProduto = String(1000 + this.count);
    // Spreads products over shelves by their number: 1 lies on "B-02", 6 on "A-07".
    const shelf = `${"ABCDEF"[this.count % 6]}-${String((this.count % 24) + 1).padStart(2, "0")}`;
    // The given product is spread last and overrides the defaults before it, such as "UN" and
    // "ATIVO". Goods sold by the kilo get an empty barcode. The unit for taxes follows the unit of
    // sale.
    const added = this.context.records(ProdutoSchema).create({
      situacao: "ATIVO",
      un: "UN",
      unTrib: product.un ?? "UN",
      codigoProduto,
      codigoBarra: product.un === "KG" ? "" : this.barcode(),
      localizacoes: [{ estoqueNome: "PADRAO", localizacao: shelf }],
      ...product,
    });
    // With quantity 0 no movement is recorded. The gift basket relies on this, and so does the
    // apron, whose stock is recorded on its variations.
    if (quantity) this.stock(added, quantity);
    return added;
  }

  /** Initial stock: mostly in the store, full boxes in the depot. */
  stock(product: ProdutoJson, quantity: number, child?: string): void {
    // The origin carries the id of the variation if there is one, else of the product, so the
    // initial stocks of several variations remain distinct documents.
    const document = {
      origem: "MANUAL" as const,
      origemId: `inicial ${child ?? product.id}`,
      referencia: "Estoque inicial",
      createdAt: daysAgo(90),
    };
    // A cost that is missing or 0 falls back to the last purchase price. "Queijo Minas artesanal"
    // is given without precoCusto, for example.
    const line = {
      produtoId: product.id!,
      variationProductId: child,
      custoUnitario: product.precoCusto || product.precoUltimaCompra,
    };
    // Above 30 pieces the rounded-down half goes to the depot: 45 become 23 in the store and 22 in
    // the depot, while 30 stay together. Stock of a variation is not divided.
    const boxes = quantity > 30 && !child ? Math.floor(quantity / 2) : 0;
    // Both movements belong to the same document and are told apart by lineId. The one for the
    // depot is passed even when its quantity is 0.
    moveStock(this.context, document, [
      { ...line, lineId: "loja", quantidade: quantity - boxes, estoqueId: this.store },
      { ...line, lineId: "deposito", quantidade: boxes, estoqueId: this.depot },
    ]);
  }

  /**
   * Goes through the goods by line, then maker, then kind, then size, until wanted products are
   * made. With 3 wanted, the cheese section yields Queijo Canastra fresco by the kilo and as a 500
   * g piece, then meia cura by the kilo, all of the first maker.
   */
  fill({ category, margin, makers, lines }: Section, wanted = Infinity): void {
    // The category comes first because each product copies its id and name. It takes the NCM of
    // the first line, while the products keep their own.
    const group = this.category(category, margin, lines[0].ncm);
    let left = wanted;
    for (const { name, kinds, ncm, sizes, price } of lines) {
      for (const [place, maker] of split(makers).entries()) {
        for (const kind of split(kinds)) {
          for (const [size, share, weight = 0] of sizes) {
            // Tests before counting down, so wanted 3 lets exactly three products through, and
            // then leaves the whole method rather than just the inner loop. Infinity minus one
            // stays Infinity, so without a limit all combinations are made.
            if (left-- <= 0) return;
            const isByWeight = size === "kg";
            // Maximum and stock hang on this draw. A minimum of 5 gives a maximum of 60 and
            // usually a stock drawn between 6 and 45. With a chance of 6% the stock is drawn
            // between 0 and 5 instead, so that some products are at or below their minimum.
            const minimum = this.dice.between(2, 12);
            // Before rounding, the price is base * share * maker * chance. The 500 g piece of
            // Queijo Canastra from the second maker comes to 74.9 * 0.54 * 1.08 = 43.68 when the
            // chance factor is 1, and priced makes it 43.9. The name drops a leading trade word of
            // the maker, so "Queijaria Boa Vista" appears as "Boa Vista", while fabricanteNome
            // keeps it in full.
            this.add(
              {
                ...group,
                ...priced(price * share * (1 + place * 0.08) * (0.94 + this.dice.next() * 0.12), margin),
                nome: [
                  name,
                  kind,
                  maker.replace(/^(Queijaria|Torrefação|Vinícola|Alambique|Cervejaria|Apiário) /, ""),
                  isByWeight ? "" : size,
                ]
                  .filter(Boolean)
                  .join(" "),
                fabricanteId: this.maker(maker),
                fabricanteNome: maker,
                ncm,
                un: isByWeight ? "KG" : "UN",
                isFracionavel: isByWeight,
                pesoLiquido: weight,
                pesoBruto: round(weight * 1.08, 3),
                quantidadeMinima: minimum,
                quantidadeMaxima: minimum * 12,
                situacao: this.dice.chance(0.02) ? "INATIVO" : "ATIVO",
              },
              this.dice.chance(0.06) ? this.dice.between(0, minimum) : this.dice.between(minimum + 1, minimum * 9),
            );
          }
        }
      }
    }
  }
}

/** Products that people search for by name when they try the system. */
function addSpecials(context: Context, shop: Shop): void {
  // Maps each category name to the reference fields of a product. The sections have to be filled
  // before, since spreading a category that is not found adds nothing and leaves the product
  // without one.
  const categories = new Map(
    context
      .records(CategoriaSchema)
      .list()
      .map(({ id, nome = "" }) => [nome, { categoriaId: id, categoriaNome: nome }]),
  );
  const gifts = shop.category(GIFTS, 40, "46021900");
  // After fill these names are already in the shop's map, so the makers are reused and not created
  // twice.
  const [dairy, roaster] = ["Queijaria Boa Vista", "Torrefação Três Ladeiras"].map((nome) => ({
    fabricanteId: shop.maker(nome),
    fabricanteNome: nome,
  }));
  // Prices are written out instead of going through priced. Purchase at 48 plus freight of 1.2
  // makes 49.2 against a price of 49.9, which leaves hardly any profit. The stock of 18.5 kg is
  // below the limit for the depot and stays in the store.
  shop.add(
    {
      ...categories.get("Queijos"),
      ...dairy,
      nome: "Queijo Minas artesanal",
      un: "KG",
      isFracionavel: true,
      ncm: "04069020",
      valorUnitario: 49.9,
      precoVendaAprazo: 52.4,
      precoVendaAtacado: 44.91,
      precoUltimaCompra: 48,
      custoFrete: 1.2,
      margemLucroAprazo: 5,
      margemDescontoAtacado: 10,
      quantidadeMinima: 5,
    },
    18.5,
  );
  // Kept in a variable because the gift basket contains it and the market price table names it.
  // priced(33, 40) gives a price of 32.9 and a cost of 23.5. The 64 pieces are divided evenly
  // between store and depot.
  const blend = shop.add(
    {
      ...categories.get("Cafés"),
      ...roaster,
      ...priced(33, 40),
      nome: "Café da casa torrado e moído 500 g",
      ncm: "09012100",
      pesoLiquido: 0.5,
      quantidadeMinima: 10,
    },
    64,
  );

  // Read only now, so that the products of the sections and the blend are included.
  const products = context.records(ProdutoSchema).list({ conditions: [{ fieldName: "un", value: "UN" }] });
  // Returns the first product whose name begins with the word. The exclamation mark only quiets
  // the type check: a word without a match gives undefined, which the filter on parts removes.
  const find = (word: string) => products.find(({ nome = "" }) => nome.startsWith(word))!;
  // The space in "Mel " makes it match the whole word, and not longer words that begin with the
  // same letters.
  const parts = [blend, find("Geleia"), find("Mel "), find("Biscoito"), find("Caneca")].filter(Boolean);
  // Sum of the costs, not of the sales prices; a missing cost counts as 0. Parts costing 80 in
  // total give the basket a price of 120, rounded to 119.9.
  const total = parts.reduce((sum, { precoCusto = 0 }) => sum + precoCusto, 0);
  // Each entry of composicao copies name, unit and cost of its part as they are now, with quantity
  // 1, so the totals equal the unit costs. The basket gets no initial stock of its own.
  shop.add(
    {
      ...gifts,
      ...priced(total * 1.5, 40),
      nome: "Cesta de café da manhã",
      ncm: "46021900",
      composto: true,
      rendimento: 1,
      precoComposicao: round(total),
      descricao:
        "<p>Café, geleia, mel, biscoitos e caneca em uma cesta de vime. <strong>Pronta para presente.</strong></p>",
      composicao: parts.map(({ id: itemId, nome, un, precoCusto: valorUnitario = 0 }, index) => ({
        id: String(index + 1),
        itemId,
        tipo: "PRODUTO",
        nome,
        un,
        quantidade: 1,
        valorUnitario,
        valorUnitarioOriginal: valorUnitario,
        total: valorUnitario,
      })),
    },
    0,
  );
  // These prices already end in ,90 and pass through priced unchanged: 9.9 rounds to 10 and
  // returns to 9.9. The margin is 60 here, although the category has 40 as its default. The 40
  // pieces of each are divided into 20 and 20.
  for (const [nome, price] of [
    ["Caixa de presente pequena", 9.9],
    ["Caixa de presente grande", 16.9],
    ["Cesta de vime", 39.9],
    ["Cartão de presente", 4.9],
  ] as const) {
    shop.add({ ...gifts, ...priced(price, 60), nome, ncm: "48191000" }, 40);
  }
  addApron(context, shop, { ...gifts, ...priced(80, 60) });
  addTables(context, roaster, blend);
}

function addApron(context: Context, shop: Shop, product: ProdutoJson): void {
  const templates = context.records(VariationSchema);
  const colors = ["Azul", "Terracota"];
  const sizes = ["P", "M", "G"];
  // The template offers more values than the apron uses: "Verde", "PP" and "GG" are left over, so
  // a user can still add combinations.
  const template = templates.create({
    name: "Cor e tamanho",
    active: true,
    attributes: {
      Cor: { values: [...colors, "Verde"], order: 1 },
      Tamanho: { values: ["PP", ...sizes, "GG"], order: 2 },
    },
  });
  templates.create({
    name: "Voltagem",
    active: true,
    attributes: { Voltagem: { values: ["110 V", "220 V", "Bivolt"], order: 1 } },
  });
  // The parent is stored first, with quantity 0, because settleFamily works on the stored record
  // and its id.
  const apron = shop.add(
    {
      ...product,
      nome: "Avental de algodão",
      ncm: "62114200",
      variation: { templateId: template.id, templateName: template.name },
    },
    0,
  );
  // Two colors by three sizes make six combinations, from Azul P to Terracota G, with all sizes of
  // a color in a row. The SKUs AV-1 to AV-6 follow this order.
  const combinations = colors.flatMap((Cor) => sizes.map((Tamanho) => ({ Cor, Tamanho })));
  // The keys must come from combinationKey, the function shared with the application, and not be
  // put together by hand.
  const variations = Object.fromEntries(
    combinations.map((attributes, index) => [
      combinationKey(attributes),
      { attributes, active: true, sku: `AV-${index + 1}` },
    ]),
  );
  const family = settleFamily(context, { ...apron, variations });
  // The ids of the variations are known only after settleFamily. Each gets 5 pieces at the cost of
  // the parent; because a child id is passed, nothing goes to the depot.
  for (const { id } of Object.values(family.variations!)) shop.stock(family, 5, id);
}

function addTables(
  context: Context,
  { fabricanteId, fabricanteNome }: ProdutoJson,
  { id: produtoId, nome: produtoNome }: ProdutoJson,
): void {
  // The tables are stored directly, without the rules for price tables, so the caption "ATIVO" has
  // to be set here by hand.
  const tables = context.records(TabelaPrecoSchema);
  const group = context
    .records(GrupoPessoaSchema)
    .list({ conditions: [{ fieldName: "nome", value: "Bares e restaurantes" }] })[0];
  // The group comes from another sample and may be absent. In that case only the table for the
  // market is created.
  if (group) {
    tables.create({
      nome: "Restaurantes",
      situacaoCaption: "ATIVO",
      grupos: [{ grupoId: group.id, grupoNome: group.nome }],
      itens: [{ id: "1", fabricanteId, fabricanteNome, percentual: -8 }],
    });
  }
  // Names a single product with a fixed price, 29.9 instead of the usual 32.9, while the table
  // above holds a percentage for a whole maker.
  tables.create({
    nome: "Feira de sábado",
    situacaoCaption: "ATIVO",
    aplicacao: "APLICACAO_MANUAL",
    itens: [{ id: "1", produtoId, produtoNome, preco: 29.9 }],
  });
}

const sample: Sample = (context, size) => {
  // Not for opticians and fuel stations.
  if (isOptician(context) || isFuelStation(context)) return;
  // Constructing the shop already writes stock locations, so the check of the trade has to come
  // before it.
  const shop = new Shop(context);
  if (size === "full") {
    for (const section of sections) shop.fill(section);
    addSpecials(context, shop);
  } else {
    // Five sections with three products each make 15 products. The specials are left out, and with
    // them the gift category, the apron and the price tables.
    for (const section of sections.slice(0, 5)) shop.fill(section, 3);
  }
};
export default sample;
