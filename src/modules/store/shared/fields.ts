/*
 * Describes the fields of store, review, favourite, banner, delivery and similar records for
 * display: a Portuguese caption, and where needed a type or a list of options. Keys are field
 * names of the schema's JSON form, and a dotted key such as "storeInfo.storeName" reaches into a
 * nested object. The OF entry ties a table to the full schema name of its record. The option lists
 * come first because the tables refer to them. Each table ends in `satisfies`, which checks it
 * against its record type and still keeps its exact keys for whoever imports it.
 */
import type { CheckoutJson } from "#schema/config/config_pb.js";
/** What the records of the online store are made of, as people call it. */
import type {
  EcommerceJson,
  BannerJson,
  DeliveryJson,
  DeliveryZoneJson,
  FooterConfigJson,
  HeroConfigJson,
  LocalizationJson,
  SectionConfigJson,
} from "#schema/ecommerce/ecommerce_pb.js";
import type { FavoriteJson } from "#schema/favorite/favorite_pb.js";
import type { ReviewJson, ReplyToReviewRequestJson } from "#schema/review/review_pb.js";
import { type Fields, OF } from "../../../core/fields/fields.ts";

/**
 * The values are enum names as the schema's JSON form writes them, so they must match the schema
 * letter for letter; only the labels may be reworded freely. The store templates put these same
 * names into itemDisplayMode, while a new store starts with "", which matches none of the three
 * options.
 */
export const displayModes = [
  { value: "ITEM_DISPLAY_MODE_PRODUCT_AND_SERVICE", label: "Produtos e serviços" },
  { value: "ITEM_DISPLAY_MODE_PRODUCT", label: "Só produtos" },
  { value: "ITEM_DISPLAY_MODE_SERVICE", label: "Só serviços" },
];
/**
 * A new store starts with the first of these, through defaultCatalogFilter.
 */
export const catalogModes = [
  { value: "CATALOG_FILTER_MODE_ALL", label: "Todos os itens on-line" },
  { value: "CATALOG_FILTER_MODE_FILTERED", label: "Os que passam pelo filtro" },
  { value: "CATALOG_FILTER_MODE_SELECTED", label: "Só os escolhidos" },
];
/**
 * Options for the `status` of a review; the values are schema enum names, the labels are what is
 * read on screen.
 */
export const reviewStates = [
  { value: "REVIEW_STATUS_PENDING", label: "Aguardando" },
  { value: "REVIEW_STATUS_APPROVED", label: "Aprovada" },
  { value: "REVIEW_STATUS_REJECTED", label: "Rejeitada" },
];
/**
 * Plain lowercase words and not enum names, unlike the three lists above, because targetType of a
 * review holds a string.
 */
export const itemKinds = [
  { value: "product", label: "Produto" },
  { value: "service", label: "Serviço" },
];

/**
 * A flat table over a nested record: `enabled` lies on the store itself, "checkout.minimumOrder"
 * inside its checkout object. A field moved within the schema needs its dotted key changed here
 * too. Entries without a type or options carry a caption alone.
 */
export const storeFields = {
  [OF]: "ecommerce.Ecommerce",
  "storeInfo.storeName": { caption: "Loja" },
  "storeInfo.itemLabelPlural": { caption: "Como a loja chama os itens" },
  "storeInfo.itemIcon": { caption: "Ícone dos itens" },
  "storeInfo.description": { caption: "Sobre a loja" },
  "storeInfo.logoUrl": { caption: "Logo" },
  enabled: { caption: "Status", type: "boolean" },
  isDefault: { caption: "Loja principal", type: "boolean" },
  storeSlug: { caption: "Links" },
  itemDisplayMode: { caption: "Exibição", options: displayModes },
  "catalogFilter.mode": { caption: "Catálogo", options: catalogModes },
  "checkout.allowGuestCheckout": { caption: "Checkout", type: "boolean" },
  "checkout.minimumOrder": { caption: "Pedido mínimo", type: "currency" },
  usePageBuilder: { caption: "Visual", type: "boolean" },
  buttonAddCartLabel: { caption: "Texto do botão de compra" },
  googleAnalyticsId: { caption: "Google Analytics" },
  facebookPixelId: { caption: "Meta Pixel" },
  chatEmbedCode: { caption: "Código do chat" },
  metaTitle: { caption: "Título para buscadores" },
  metaDescription: { caption: "Descrição para buscadores" },
  storeFavicon: { caption: "Ícone da página" },
  "catalogFilter.searchQuery": { caption: "Palavras no nome" },
  "storeInfo.email": { caption: "E-mail" },
  "storeInfo.instagram": { caption: "Instagram" },
  "storeInfo.facebook": { caption: "Facebook" },
  "storeInfo.youtube": { caption: "YouTube" },
} satisfies Fields<EcommerceJson>;

/**
 * Covers what the customer wrote together with the shop's side, `reply` and `status`. The two
 * choice fields take their options from itemKinds and reviewStates, so a new state is added there
 * and not here.
 */
export const reviewFields = {
  [OF]: "review.Review",
  rating: { caption: "Nota", type: "number" },
  targetName: { caption: "Item" },
  targetType: { caption: "Tipo", options: itemKinds },
  customerName: { caption: "Cliente" },
  customerEmail: { caption: "E-mail" },
  title: { caption: "Título" },
  comment: { caption: "Comentário" },
  reply: { caption: "Resposta da loja" },
  status: { caption: "Situação", options: reviewStates },
  verified: { caption: "Compra confirmada", type: "boolean" },
  createdAt: { caption: "Escrita em", type: "datetime" },
} satisfies Fields<ReviewJson>;

/**
 * priceWhenAdded is the price on the day the product was marked, as its caption says, and must not
 * be read as the current one.
 */
export const favoriteFields = {
  productName: { caption: "Produto" },
  priceWhenAdded: { caption: "Preço no dia", type: "currency" },
  email: { caption: "E-mail" },
  phone: { caption: "Telefone" },
  active: { caption: "Ativo", type: "boolean" },
  addedAt: { caption: "Marcado em", type: "datetime" },
} satisfies Fields<FavoriteJson>;

/**
 * Banner texts are separate records with their own table, since `banners` is a list and a dotted
 * key of storeFields names a single place.
 */
export const bannerFields = {
  [OF]: "ecommerce.Banner",
  title: { caption: "Título" },
  subtitle: { caption: "Subtítulo" },
  link: { caption: "Link" },
  buttonLabel: { caption: "Texto do botão" },
} satisfies Fields<BannerJson>;

/**
 * Belongs to the config schema and not to the store's: the "checkout." keys in storeFields
 * describe a different object.
 */
export const checkoutFields = {
  [OF]: "config.Checkout",
  notice: { caption: "Recado acima do pagamento" },
} satisfies Fields<CheckoutJson>;

/**
 * The same delivery object that newStore begins with an empty pickupInstructions.
 */
export const deliveryFields = {
  [OF]: "ecommerce.Delivery",
  pickupInstructions: { caption: "Recado para quem retira" },
} satisfies Fields<DeliveryJson>;

export const deliveryZoneFields = {
  [OF]: "ecommerce.DeliveryZone",
  name: { caption: "Nome" },
} satisfies Fields<DeliveryZoneJson>;

export const footerConfigFields = {
  [OF]: "ecommerce.FooterConfig",
  bottomText: { caption: "Última linha da página" },
} satisfies Fields<FooterConfigJson>;

export const heroConfigFields = {
  [OF]: "ecommerce.HeroConfig",
  buttonLabel: { caption: "Texto do botão" },
  buttonLink: { caption: "Leva para" },
  title: { caption: "Título" },
  subtitle: { caption: "Subtítulo" },
} satisfies Fields<HeroConfigJson>;

/**
 * Only the wording of the notice is described here; localizationOf settles whether it is shown.
 */
export const localizationFields = {
  [OF]: "ecommerce.Localization",
  conversionNoticeText: { caption: "Texto do aviso" },
} satisfies Fields<LocalizationJson>;

export const sectionConfigFields = {
  [OF]: "ecommerce.SectionConfig",
  subtitle: { caption: "Frase abaixo do título" },
} satisfies Fields<SectionConfigJson>;

/**
 * Describes a request and not a stored record: the text is sent as `message`, while the review
 * itself holds it as `reply`.
 */
export const replyToReviewFields = {
  [OF]: "review.ReplyToReviewRequest",
  message: { caption: "O que a loja responde, abaixo da avaliação" },
} satisfies Fields<ReplyToReviewRequestJson>;
