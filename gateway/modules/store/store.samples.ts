/** Samples of two open stores, with activity of visitors. */
import { CategoriaSchema } from "#schema/categoria/categoria_pb.js";
import { DomainSchema } from "#schema/domain/domain_pb.js";
import { EcommerceSchema, type DeliveryJson } from "#schema/ecommerce/ecommerce_pb.js";
import { FavoriteSchema } from "#schema/favorite/favorite_pb.js";
import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import { PedidoSchema, type PedidoJson, type PedidoTrackingJson } from "#schema/pedido/pedido_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { ReviewSchema } from "#schema/review/review_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { applyStoreTemplate, storeTemplates } from "../../../src/modules/store/shared/templates.ts";
import { newStore } from "../../../src/modules/store/shared/model.ts";
import { slugFrom } from "../../../src/modules/store/shared/slug.ts";
import { settleOrder } from "../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../core/context.ts";
import { readMessage } from "../../core/protoJson.ts";
import { makeDice, type Dice } from "../../core/samples/dice.ts";
import type { Sample } from "../../core/samples/samples.ts";
import { moveStock } from "../stock/shared/moveStock.ts";
import { samplePicture } from "./pictures.ts";

/**
 * The steps below read products, services, carts, closed orders and a domain that they do not
 * create themselves. A service or domain that is missing is passed over, and without closed orders
 * the carts still get lines drawn from the products.
 */
export const after = ["merchandise", "services", "soldDocuments", "paymentMethods", "domain"];
export const demoOnly = true;

const DAY = 86_400_000;
/**
 * Counts back in spans of 24 hours from the moment of the call, so the dates move along with the
 * day on which the sample is made. The result is ISO text in UTC, as the records keep it.
 */
const ago = (days: number) => new Date(Date.now() - days * DAY).toISOString();

/** Pictures by the first words of a product's name. */
const pictures: [start: RegExp, names: string[]][] = [
  [/^(mel|extrato)/i, ["pote-mel", "pote-cafe"]],
  [/^(geleia|goiabada|compota)/i, ["pote-vermelho", "pote-lilas"]],
  [/^(doce|rapadura|requeijão)/i, ["pote-creme", "pote-palha"]],
  [/^vinho tinto/i, ["garrafa-vinho"]],
  [/^vinho ros/i, ["garrafa-rosa"]],
  [/^(vinho|espumante)/i, ["garrafa-claro"]],
  [/^(cachaça|licor)/i, ["garrafa-mel", "garrafa-palha"]],
  [/^(cerveja|azeite)/i, ["garrafa-cafe", "garrafa-verde"]],
  [/^caf/i, ["pacote-cafe", "pacote-terra"]],
  [/^(queijo|muçarela|parmesão)/i, ["queijo-creme", "queijo-mel"]],
  [/^caneca/i, ["caneca-azul", "caneca-verde", "caneca-vermelho"]],
  [/^avental/i, ["avental-terra"]],
  [/^(tábua|colher|panela|coador)/i, ["tabua-madeira"]],
  [/^(cesta|caixa|cartão)/i, ["cesta-palha"]],
  [/^(molho|pimenta|tempero)/i, ["pote-vermelho", "pote-verde"]],
  [/./, ["pacote-palha", "pacote-verde"]],
];
/**
 * The first pattern that fits wins, so the narrow ones must stand before the broad ones: "Vinho
 * tinto da serra" takes the red bottle and does not reach the general pattern for wine. The last
 * pattern fits any name that has a character, which is what the `!` relies on. An empty name would
 * find no entry.
 */
const pictureFor = (dice: Dice, name: string) =>
  samplePicture(dice.pick(pictures.find(([start]) => start.test(name))![1]));

/**
 * The id is the name cut to 24 characters, so "Mel de flor de laranjeira 500 g" gives "Mel de flor
 * de laranjeir". Without `as const` the type of the picture would widen to string and no longer
 * fit the schema's own values.
 */
const media = (url: string, displayName: string) => ({
  id: displayName.slice(0, 24),
  url,
  mediaType: "IMAGE" as const,
  displayName,
});

const praise = [
  "Feito em pequenos lotes, por quem entende do assunto há três gerações.",
  "O preferido de quem volta todo mês.",
  "Vai bem com café coado e conversa sem pressa.",
  "Um pedaço de Minas para levar ou para dar de presente.",
  "Sabor de fazenda, sem conservantes.",
];

/**
 * The category is matched by its full name, so it must be written exactly as in the register,
 * accents included.
 */
interface Special {
  nome: string;
  categoria: string;
  price: number;
  /**
   * Left out, it does not rule an offer out: putOnline may still draw one for the product.
   */
  offer?: number;
  stock: number;
}
/** Products that people search for by name when they try the store. */
const specials: Special[] = [
  { nome: "Mel de flor de laranjeira 500 g", categoria: "Méis e própolis", price: 27.5, offer: 24.9, stock: 40 },
  { nome: "Vinho tinto da serra 750 ml", categoria: "Vinhos e espumantes", price: 58, stock: 24 },
  { nome: "Cachaça de alambique 500 ml", categoria: "Cachaças e licores", price: 45, stock: 30 },
  { nome: "Licor da última safra 350 ml", categoria: "Cachaças e licores", price: 62, stock: 1 },
];

/**
 * Creates the products in the order of the list above and returns them in that order. putOnline
 * relies on this, since their places in the result decide who leads the shop window.
 */
function addSpecials(context: Context): ProdutoJson[] {
  const categories = context.records(CategoriaSchema).list();
  return specials.map(({ nome, categoria, price, offer, stock }, index) => {
    // A category that is not in the register leaves both fields undefined. The product is created
    // all the same and still goes online, because putOnline takes these products over without
    // asking for their category.
    const { id: categoriaId, ncm } = categories.find((one) => one.nome === categoria) ?? {};
    // The cost is 60 % of the price, rounded to cents: 27.5 × 60 = 1650, and divided by 100 that
    // is 16.50. The record itself names no quantity, which comes from the stock movement that
    // follows.
    const product = context.records(ProdutoSchema).create({
      nome,
      situacao: "ATIVO",
      un: "UN",
      unTrib: "UN",
      codigoProduto: `L${index + 1}`,
      categoriaId,
      categoriaNome: categoria,
      ncm,
      valorUnitario: price,
      precoCusto: Math.round(price * 60) / 100,
      pesoBruto: 0.9,
      pesoLiquido: 0.7,
      ecommerce: { promotionalPrice: offer },
    });
    // The movement needs the id that create has just given, both for its line and for its own
    // origin, so that each product has an opening entry of its own. It is dated 60 days back,
    // before the visits of the sample that follow.
    moveStock(
      context,
      { origem: "MANUAL", origemId: `inicial ${product.id}`, referencia: "Estoque inicial", createdAt: ago(60) },
      [{ lineId: "loja", produtoId: product.id!, quantidade: stock, custoUnitario: product.precoCusto }],
    );
    return product;
  });
}

/** Puts some products of each category online, with pictures and texts. */
function putOnline(context: Context, dice: Dice): ProdutoJson[] {
  const products = context.records(ProdutoSchema);
  // These must exist before the list is read. They then turn up in their category's group as well,
  // which does no harm, because the map of chosen products holds one entry for each id.
  const own = addSpecials(context);
  // Leaves out single variants, whose parent stands for them, raw materials, products without a
  // category and those not sold by the piece. The `!` on the key holds because the filter has
  // already dropped empty categories.
  const byCategory = Map.groupBy(
    products
      .list()
      .filter(
        ({ situacao, variation, insumo, categoriaId, un }) =>
          situacao === "ATIVO" && !variation?.isVariationChild && !insumo && categoriaId && un === "UN",
      ),
    ({ categoriaId }) => categoriaId!,
  );
  // A Map keeps the place of a key that is set again, so the four special products stay in front
  // even when their group chooses them once more. Their indexes 0 to 3 give them the display
  // orders 1 to 4 further down.
  const chosen = new Map(own.map((product) => [product.id!, product]));
  for (const group of byCategory.values()) {
    // These come on top of the five that are spread over the group, so a category may bring more
    // than five products online.
    const named = group.filter(({ nome = "" }) => /^(Avental|Cesta de café)/.test(nome));
    // Spreads the choice over the group instead of taking its head. Of 12 products the step is 2,
    // which takes the indexes 0, 2, 4, 6 and 8. For fewer than five the division gives 0, and
    // without the lower bound of 1 the remainder would be NaN and nothing would be chosen.
    const step = Math.max(1, Math.floor(group.length / 5));
    for (const product of [...named, ...group.filter((_one, index) => index % step === 0).slice(0, 5)])
      chosen.set(product.id!, product);
  }
  return [...chosen.values()].map((product, index) => {
    const { id = "", nome = "", valorUnitario = 0, ecommerce = {} } = products.get(product.id!);
    const picture = media(pictureFor(dice, nome), nome);
    // An offer that the product has already is kept, and an empty or zero one falls through to the
    // draw. From 45 the draw makes floor(39.6) − 0.1 = 38.90. The floor of 1.90 catches cheap
    // goods: 2 would otherwise give 0.90.
    const offer =
      ecommerce.promotionalPrice ||
      (dice.chance(0.15) ? Math.max(1.9, Math.floor(Number(valorUnitario) * 0.88) - 0.1) : undefined);
    // This object takes the place of the product's whole `ecommerce` part. Of the old values just
    // the promotional price is carried over, so whatever else should survive has to be named here.
    const online = {
      slug: slugFrom(nome),
      availableOnline: true,
      featured: index < 3 || dice.chance(0.2),
      shortDescription: dice.pick(praise),
      promotionalPrice: offer,
      displayOrder: index < 4 ? index + 1 : 50,
      primaryMedia: picture,
      media: [picture],
      fullDescription: `<p>${nome}. ${dice.pick(praise)}</p><ul><li>Produção artesanal</li><li>Embalado no dia do envio</li></ul>`,
    };
    return products.update(
      id,
      { ...products.get(id), primaryMedia: picture, media: [picture], ecommerce: online },
      { version: false },
    );
  });
}

function putServicesOnline(context: Context): void {
  const services = context.records(ServicoSchema);
  for (const nome of [
    "Montagem de cesta de presente",
    "Degustação guiada de cafés",
    "Curso de barista",
    "Mesa de queijos para eventos",
    "Aluguel de cafeteira para eventos",
  ]) {
    // Services are found by their exact name. One that this company does not have is skipped, so
    // the sample also works on a smaller register.
    const service = services.first({ match: { nome } });
    if (!service) continue;
    const picture = media(samplePicture("servico-lilas"), nome);
    services.update(
      service.id!,
      {
        ...service,
        ecommerce: {
          slug: slugFrom(nome),
          availableOnline: true,
          featured: true,
          shortDescription: "Escolha, pague e combine o melhor dia com a gente.",
          primaryMedia: picture,
          media: [picture],
        },
      },
      { version: false },
    );
  }
}

/**
 * The keys have to equal the names of the categories in the register. One that is not listed gets
 * neither a picture nor a slug.
 */
const categoryPictures: Record<string, string> = {
  Queijos: "queijo-creme",
  Cafés: "pacote-cafe",
  "Méis e própolis": "pote-mel",
  "Doces e compotas": "pote-vermelho",
  "Vinhos e espumantes": "garrafa-vinho",
  "Cachaças e licores": "garrafa-mel",
  "Cervejas artesanais": "garrafa-cafe",
  "Biscoitos e quitandas": "pacote-palha",
  "Embutidos e defumados": "queijo-terra",
  "Temperos e conservas": "pote-verde",
  "Utensílios e cozinha": "caneca-azul",
  "Presentes e cestas": "cesta-palha",
};

function nameCategories(context: Context): void {
  const categories = context.records(CategoriaSchema);
  for (const category of categories.list()) {
    // The type promises a string for any key, but an unknown name gives undefined, hence the test
    // that follows. A category without a name is looked up as an empty key and passed over
    // likewise.
    const picture = categoryPictures[category.nome ?? ""];
    if (picture)
      categories.update(
        category.id!,
        { ...category, slug: slugFrom(category.nome!), imageUrl: samplePicture(picture) },
        { version: false },
      );
  }
}

/**
 * Both stores use this one object. The postal codes are compared as eight digits without a hyphen,
 * and the second zone begins right after the end of the first, so no code belongs to two zones.
 */
const delivery: DeliveryJson = {
  deliveryType: "DELIVERY_TYPE_BOTH",
  pickupInstructions: "Traga o número do pedido. Guardamos por 7 dias.",
  zones: [
    {
      id: "centro-sul",
      name: "Belo Horizonte",
      cepFrom: "30000000",
      cepTo: "31999999",
      fee: 12,
      days: 1,
      freeFrom: 250,
    },
    {
      id: "grande-bh",
      name: "Região metropolitana",
      cepFrom: "32000000",
      cepTo: "34999999",
      fee: 19.9,
      days: 2,
      freeFrom: 0,
    },
  ],
  correios: { enabled: true, cepOrigem: "30112010", servicos: ["PAC", "SEDEX"] },
};

function openStores(context: Context): { main: string; gifts: string } {
  const stores = context.records(EcommerceSchema);
  const company = context.orgs.find(context.orgId)?.orgCodinome ?? "Loja";
  // applyStoreTemplate changes the object that it is given, so it has to run before the spreads
  // below copy its parts.
  const first = newStore();
  applyStoreTemplate(first, storeTemplates[0]);
  // The id of the draft is taken off, so that create gives the stored record one. The theme is
  // cloned because the templates are shared by the whole program, and a store that held the same
  // object could change them for others.
  const { id: _1, ...main } = {
    ...first,
    theme: structuredClone(storeTemplates[0].config.theme),
    isDefault: true,
    storeSlug: slugFrom(company),
    delivery,
    paymentMode: "PAYMENT_MODE_BOTH",
    heroConfig: { ...first.heroConfig, imageUrl: samplePicture("vitrine-madeira") },
    storeInfo: {
      ...first.storeInfo,
      storeName: company,
      description: "Queijos, cafés, méis e outras delícias da serra, escolhidas uma a uma.",
      phone: "3132215500",
      whatsapp: "31998765432",
      email: "loja@serraazul.example",
      instagram: "instagram.com/serraazul",
    },
  };
  const second = newStore();
  applyStoreTemplate(second, storeTemplates[1]);
  // Without this domain the second store is still created, with an empty `domainId`, and the link
  // back from the domain is left out.
  const domain = context.records(DomainSchema).first({ match: { hostname: "loja.localhost" } });
  const { id: _2, ...gifts } = {
    ...second,
    theme: structuredClone(storeTemplates[1].config.theme),
    storeSlug: `${slugFrom(company)}-presentes`,
    domainId: domain?.id ?? "",
    delivery,
    itemDisplayMode: "ITEM_DISPLAY_MODE_PRODUCT",
    heroConfig: {
      ...second.heroConfig,
      title: "Presentes com sabor",
      subtitle: "Cestas, canecas e garrafas que chegam prontas para dar.",
      imageUrl: samplePicture("cesta-palha"),
    },
    storeInfo: {
      ...second.storeInfo,
      storeName: "Serra Azul Presentes",
      itemLabelPlural: "Presentes",
      itemIcon: "gift-line",
    },
    catalogFilter: {
      ...second.catalogFilter,
      mode: "CATALOG_FILTER_MODE_FILTERED",
      categoryIds: context
        .records(CategoriaSchema)
        .list()
        .filter(({ nome = "" }) => /Presentes|Utensílios|Vinhos|Doces/.test(nome))
        .map(({ id }) => id!),
    },
  };
  // The domain can be pointed at its store after the create alone, as it needs the new id. The two
  // records then name each other, the store by `domainId` and the domain by `targetRef`.
  const [a, b] = [stores.create(main), stores.create(gifts)];
  if (domain) context.records(DomainSchema).update(domain.id!, { ...domain, targetRef: b.id });
  return { main: a.id!, gifts: b.id! };
}

/**
 * Visits draw one of these six. The two empty entries stand for buyers who came without a campaign
 * or a referring page.
 */
const sources: PedidoTrackingJson[] = [
  {},
  {},
  { utmSource: "instagram", utmMedium: "social", utmCampaign: "inverno" },
  { utmSource: "google", utmMedium: "cpc", utmCampaign: "queijos" },
  { utmSource: "boletim", utmMedium: "email", utmCampaign: "inverno" },
  { referrer: "https://www.facebook.com/" },
];

/** Assigns the year's carts to the store, and some orders to the paid ones. */
function fillCarts(context: Context, dice: Dice, storeId: string, items: readonly ProdutoJson[]): void {
  const { store, orgId } = context;
  // Writes the whole order under its id, straight into the store. The same call therefore serves
  // carts that exist already and those that are made up below for older orders.
  const keep = (order: PedidoJson) =>
    store.put(PedidoSchema.typeName, orgId, { id: order.id!, data: readMessage(PedidoSchema, order) });
  // The line is charged at the offer where there is one and keeps the register's price beside it:
  // the honey costs 24.90 with 27.50 as its original. The drawn digits in the id help to tell two
  // lines of the same product apart.
  const lineOf = (): PedidoProdutoJson => {
    const { id = "", nome, un, codigoProduto, valorUnitario, ecommerce, primaryMedia } = dice.pick(items);
    const price = Number(ecommerce?.promotionalPrice || valorUnitario);
    return {
      id: `${id}-${dice.digits(6)}`,
      produtoId: id,
      nome,
      un,
      codigo: codigoProduto,
      quantidade: dice.between(1, 3),
      valorUnitario: price,
      valorUnitarioOriginal: valorUnitario,
      imagemUrl: primaryMedia?.url,
    };
  };
  const simple = items.filter(({ variations }) => !Object.keys(variations ?? {}).length);
  const orders = context.records(PedidoSchema);
  const carts = orders.list({ match: { tipo: "cart" }, orderBy: [{ fieldName: "createdAt", direction: "DESC" }] });
  // Looks at the 120 newest closed orders and keeps the positions 0, 3, 6 and so on, at most 40.
  // Orders with services or freight are dropped, because a cart is rebuilt from product lines
  // alone and its total would not match theirs.
  const sold = orders
    .list({
      match: { tipo: "ped", situacao: "FECHADO" },
      orderBy: [{ fieldName: "createdAt", direction: "DESC" }],
      limit: 120,
    })
    .filter(({ servicos, valorFrete }, index) => index % 3 === 0 && !servicos?.length && !valorFrete);
  // A function and not a constant, so that each visit draws its own source. The empty services and
  // the zero freight fit the orders chosen above.
  const fromVisit = () => ({
    origem: "loja",
    origemId: storeId,
    tracking: dice.pick(sources),
    deviceInfo: { appType: "APP_TYPE_STORE" as const },
    servicos: [],
    valorFrete: 0,
  });
  // Links a cart and an order in both directions and gives both the same visit, so that a sale can
  // be traced to its source from either side. The cart's totals are settled anew from the copied
  // lines. The order keeps its own. The copied lines are marked as not taken from stock, since the
  // order has done that.
  const sell = (cart: PedidoJson, order: PedidoJson) => {
    const visit = fromVisit();
    keep({
      ...settleOrder({
        ...cart,
        ...visit,
        produtos: order.produtos?.map((line) => ({ ...line, stockDecreaseApplied: false })),
      }),
      convertidoParaId: order.id,
    });
    const { tracking, deviceInfo } = visit;
    keep({
      ...order,
      tracking,
      deviceInfo,
      origem: "carrinho",
      origemId: cart.id,
      convertidoDeId: cart.id,
      origin: { name: "Carrinho", id: cart.id, referenceNumber: String(cart.numero) },
    });
  };
  for (const cart of carts) {
    // Carts and orders both run from the newest back, so a closed cart meets an order of about its
    // own time. When the orders run out, a closed cart is filled with drawn lines like an open
    // one.
    const order = cart.situacao === "FECHADO" ? sold.shift() : undefined;
    if (order) sell(cart, order);
    else
      keep(
        settleOrder({
          ...cart,
          ...fromVisit(),
          produtos: simple.length ? Array.from({ length: dice.between(1, 4) }, lineOf) : cart.produtos,
        }),
      );
  }
  // Most of what the store sold in the last weeks.
  for (const order of sold.slice(0, 24).reverse()) {
    // What the loop above left over is taken oldest first, so the cart numbers rise with the
    // dates. `sell` stores each cart before the next number is asked for. The cart's id is made
    // from the order's, which keeps it unique.
    const { id, pessoa, createdAt, updatedAt, descontoValor } = order;
    sell(
      {
        id: `${id}-carrinho`,
        tipo: "cart",
        situacao: "FECHADO",
        numero: orders.nextNumber("numero", { tipo: "cart" }),
        pessoa,
        createdAt,
        updatedAt,
        descontoValor,
      },
      order,
    );
  }
}

const names = [
  "Rita Prado",
  "João Batista",
  "Marina Alves",
  "Cláudio",
  "Dona Lúcia",
  "Fernanda T.",
  "Pedro H.",
  "Sônia",
  "Beatriz Lima",
  "Wagner",
];
const words: [rating: number, title: string, comment: string][] = [
  [
    5,
    "Voltarei a comprar",
    "Chegou antes do prazo e muito bem embalado. O sabor é igual ao que eu comia na casa da minha avó.",
  ],
  [5, "Excelente", "Dei de presente e a pessoa ligou para perguntar onde comprei."],
  [4, "Muito bom", "Gostei bastante. Só achei a embalagem um pouco simples."],
  [3, "Bom", "É bom, mas esperava um pouco mais pelo preço."],
  [5, "", "Perfeito para o café da tarde."],
  [2, "Demorou", "O produto é bom, mas a entrega levou quatro dias a mais."],
  [4, "Recomendo", "Qualidade ótima e atendimento atencioso pelo WhatsApp."],
  [1, "Veio trocado", "Recebi outro tamanho. Espero que troquem."],
];

function addOpinions(context: Context, dice: Dice, items: readonly ProdutoJson[]): void {
  // The special products come first in the list, so they are among the nine that get reviews. They
  // also see to it that the list is not empty, which the remainder below needs.
  const popular = items.slice(0, 9);
  for (let index = 0; index < 25; index++) {
    const item = popular[index % popular.length];
    // The eight texts go round three times and one more begins. With 25 reviews, five are pending
    // (indexes 4, 9, 14, 19, 24), three with one star are rejected (7, 15, 23) and the other 17
    // are approved. The three with two stars (5, 13, 21) get a reply.
    const [rating, title, comment] = words[index % words.length];
    const createdAt = ago(dice.between(1, 90));
    context.records(ReviewSchema).create({
      targetType: "product",
      targetId: item.id,
      targetName: item.nome,
      rating,
      title,
      comment,
      customerName: dice.pick(names),
      customerEmail: "",
      createdAt,
      verified: dice.chance(0.6),
      likes: dice.between(0, 12),
      dislikes: dice.between(0, 2),
      waiting: index % 5 === 4,
      status:
        index % 5 === 4 ? "REVIEW_STATUS_PENDING" : rating === 1 ? "REVIEW_STATUS_REJECTED" : "REVIEW_STATUS_APPROVED",
      ...(rating === 2 && {
        reply: "Sentimos muito pela demora. Já trocamos de transportadora na sua região.",
        repliedAt: createdAt,
      }),
    });
  }
  for (let index = 0; index < 60; index++) {
    // Squaring a draw between 0 and 1 pulls it towards 0, so the front of the list gathers more
    // hearts. With 40 items a draw of 0.5 gives 0.25 × 40, the index 10 and not 20.
    const { id, nome, primaryMedia, valorUnitario } = items[Math.floor(dice.next() ** 2 * items.length)];
    context.records(FavoriteSchema).create({
      productId: id,
      productName: nome,
      productImage: primaryMedia?.url,
      priceWhenAdded: valorUnitario,
      deviceId: `dev_exemplo_${index % 23}`,
      active: true,
      addedAt: ago(dice.between(0, 60)),
      email: index % 4 ? "" : `cliente${index}@exemplo.com`,
    });
  }
}

/**
 * One set of dice is handed through the steps, so their order decides which draws each of them
 * gets, and a new draw in an early step shifts those after it. fillCarts needs the id from
 * openStores, and both it and addOpinions need the products as putOnline left them, with pictures
 * and offers.
 */
const sample: Sample = (context, size) => {
  if (size !== "full") return;
  const dice = makeDice(`${context.orgId}.store`);
  nameCategories(context);
  const items = putOnline(context, dice);
  putServicesOnline(context);
  const { main } = openStores(context);
  fillCarts(context, dice, main, items);
  addOpinions(context, dice, items);
};
export default sample;
