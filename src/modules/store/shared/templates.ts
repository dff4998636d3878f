/** Ready-made looks, from which a store begins. */
import type { EcommerceJson, SectionJson } from "#schema/ecommerce/ecommerce_pb.js";
import { defaultColors, defaultFont, newSectionId } from "./model.ts";

/**
 * A template has three layers: what describes it to the person choosing, `config` with its look,
 * and `defaults` with settings that merely suggest.
 */
export interface StoreTemplate {
  id: string;
  /** Class name of the icon, with "ri-". */
  icon: string;
  name: string;
  description: string;
  /**
   * Exactly two; the tuple type rejects a template with one tag or three.
   */
  tags: [string, string];
  category: string;
  /**
   * Picked from the store's own type, so a renamed field there is caught here when compiling.
   */
  config: Pick<
    EcommerceJson,
    "theme" | "layout" | "banners" | "heroConfig" | "footerConfig" | "sections" | "usePageBuilder"
  >;
  /**
   * Suggestions only: applyStoreTemplate writes one where the record has nothing, and never over
   * an existing choice.
   */
  defaults: {
    itemLabelPlural?: string;
    /**
     * Written without the "ri-" that `icon` above carries: "store-2-line" here, "ri-store-3-line"
     * there.
     */
    itemIcon?: string;
    itemDisplayMode?: string;
    deliveryType?: string;
    paymentMode?: string;
  };
}

/**
 * Callers give short names and the schema prefixes are added here. section("FEATURED_PRODUCTS",
 * "Destaques", "CAROUSEL_ROW", 12) yields the id "featured_products", the type
 * "SECTION_TYPE_FEATURED_PRODUCTS" and the template "SECTION_TEMPLATE_CAROUSEL_ROW". Without a
 * template name the `&&` leaves "" and adds no prefix. The id is provisional, as applying a
 * template gives each section a new one.
 */
const section = (type: string, name: string, template = "", itemCount = 0, subtitle = ""): SectionJson => ({
  id: type.toLowerCase(),
  type: `SECTION_TYPE_${type}`,
  name,
  template: template && `SECTION_TEMPLATE_${template}`,
  config: { itemCount, subtitle },
});

/**
 * One object stands in all four templates, so a change to it in place would show in each of them.
 * applyStoreTemplate clones before it hands anything to a record.
 */
const footer: EcommerceJson["footerConfig"] = {
  template: "FOOTER_TEMPLATE_TWO_COLUMN",
  bottomText: "",
  links: [
    { label: "Todos os produtos", link: "/produtos" },
    { label: "Meu carrinho", link: "/carrinho" },
  ],
};
/**
 * The highlight colour `featured` follows the accent, and what is not passed stays as in
 * defaultColors. For "emporio" both accent and featured are #B45309, while text remains #1F2937. A
 * featured colour of its own would need another parameter.
 */
const theme = (
  primary: string,
  secondary: string,
  accent: string,
  background: string,
  fontFamily = defaultFont,
): EcommerceJson["theme"] => ({
  colors: { ...defaultColors, primary, secondary, accent, background, featured: accent },
  typography: { fontFamily, headingFont: "" },
});

/**
 * `readonly` protects the list alone; the objects inside can still be written to, so treat them as
 * constants. Ids must stay unique, and the order of `sections` is the order in which a store
 * receives them. An omitted item count arrives as 0, as with "CATEGORIES".
 */
export const storeTemplates: readonly StoreTemplate[] = [
  {
    id: "emporio",
    icon: "ri-store-3-line",
    name: "Empório",
    description: "Destaques logo no começo, categorias e tudo o que se precisa para comprar em poucos toques.",
    tags: ["Alimentos", "Presentes"],
    category: "Produtos",
    config: {
      theme: theme("#0F766E", "#134E4A", "#B45309", "#FAF9F6"),
      layout: "LAYOUT_DEFAULT",
      banners: [],
      usePageBuilder: true,
      footerConfig: footer,
      heroConfig: {
        template: "HERO_TEMPLATE_SPLIT",
        title: "O melhor da região, na sua porta",
        subtitle: "Escolha com calma. A gente separa, embala e entrega.",
        showButton: true,
        buttonLabel: "Ver produtos",
        buttonLink: "/produtos",
      },
      sections: [
        section("CATEGORIES", "Compre por categoria", "CIRCULAR"),
        section("FEATURED_PRODUCTS", "Destaques", "CAROUSEL_ROW", 12),
        section("BENEFITS", "Por que comprar aqui"),
        section("ALL_PRODUCTS", "Todos os produtos", "GRID", 12),
        section("NEWSLETTER", "Receba as novidades"),
      ],
    },
    defaults: {
      itemLabelPlural: "Produtos",
      itemIcon: "store-2-line",
      itemDisplayMode: "ITEM_DISPLAY_MODE_PRODUCT_AND_SERVICE",
      deliveryType: "DELIVERY_TYPE_BOTH",
      paymentMode: "PAYMENT_MODE_ONLINE",
    },
  },
  {
    id: "moda",
    icon: "ri-t-shirt-line",
    name: "Moda",
    description: "Fotos grandes e poucas palavras: a coleção fala por si.",
    tags: ["Roupas", "Acessórios"],
    category: "Produtos",
    config: {
      theme: theme("#111827", "#4B5563", "#BE185D", "#FFFFFF"),
      layout: "LAYOUT_DEFAULT",
      banners: [],
      usePageBuilder: true,
      footerConfig: footer,
      heroConfig: {
        template: "HERO_TEMPLATE_FULLSCREEN",
        title: "Nova coleção",
        subtitle: "Peças para usar todos os dias.",
        showButton: true,
        buttonLabel: "Ver a coleção",
        buttonLink: "/produtos?sort=newest",
        showOverlay: true,
        overlayPercent: 40,
      },
      sections: [
        section("FEATURED_PRODUCTS", "Acabou de chegar", "GRID", 8),
        section("CATEGORIES", "Categorias", "TILE"),
        section("ALL_PRODUCTS", "Toda a loja", "GRID", 16),
        section("NEWSLETTER", "Saiba primeiro"),
      ],
    },
    defaults: {
      itemLabelPlural: "Peças",
      itemIcon: "t-shirt-line",
      itemDisplayMode: "ITEM_DISPLAY_MODE_PRODUCT",
      deliveryType: "DELIVERY_TYPE_BOTH",
      paymentMode: "PAYMENT_MODE_ONLINE",
    },
  },
  {
    id: "servicos",
    icon: "ri-tools-line",
    name: "Serviços",
    description: "Para quem vende horas, aulas e visitas: o que é, quanto custa, e o botão para contratar.",
    tags: ["Serviços", "Agenda"],
    category: "Serviços",
    config: {
      theme: theme("#1D4ED8", "#1E3A8A", "#0891B2", "#F8FAFC"),
      layout: "LAYOUT_DEFAULT",
      banners: [],
      usePageBuilder: true,
      footerConfig: footer,
      heroConfig: {
        template: "HERO_TEMPLATE_MINIMAL",
        title: "Contrate em dois minutos",
        subtitle: "Escolha o serviço, pague com segurança e combine o melhor dia.",
      },
      sections: [
        section("SERVICES", "Nossos serviços", "GRID", 12),
        section("BENEFITS", "Como trabalhamos"),
        section("TESTIMONIALS", "Quem já contratou"),
      ],
    },
    defaults: {
      itemLabelPlural: "Serviços",
      itemIcon: "tools-line",
      itemDisplayMode: "ITEM_DISPLAY_MODE_SERVICE",
      deliveryType: "DELIVERY_TYPE_NONE",
      paymentMode: "PAYMENT_MODE_ONLINE",
    },
  },
  {
    id: "cardapio",
    icon: "ri-restaurant-line",
    name: "Cardápio",
    description: "Para pedir e retirar no balcão, ou receber em casa e pagar na entrega.",
    tags: ["Restaurantes", "Padarias"],
    category: "Produtos",
    config: {
      theme: theme("#B91C1C", "#7F1D1D", "#D97706", "#FFFBF5"),
      layout: "LAYOUT_DEFAULT",
      banners: [],
      usePageBuilder: true,
      footerConfig: footer,
      heroConfig: {
        template: "HERO_TEMPLATE_MINIMAL",
        title: "Peça agora",
        subtitle: "Feito na hora. Retire no balcão ou receba em casa.",
      },
      sections: [section("CATEGORIES", "Cardápio", "COMPACT"), section("ALL_PRODUCTS", "Mais pedidos", "GRID", 24)],
    },
    defaults: {
      itemLabelPlural: "Itens",
      itemIcon: "restaurant-line",
      itemDisplayMode: "ITEM_DISPLAY_MODE_PRODUCT",
      deliveryType: "DELIVERY_TYPE_BOTH",
      paymentMode: "PAYMENT_MODE_BOTH",
    },
  },
];

/** Gives the record the look of a template, and fills what it has not said yet. Answers the names of what it filled. */
export function applyStoreTemplate(record?: EcommerceJson, template?: StoreTemplate): string[] {
  // Without a record or a usable template nothing is touched and the list of filled names is
  // empty.
  if (!record || !template?.config) return [];
  // Cloned so that later edits to the store do not write into the shared templates, above all into
  // the common footer.
  const { heroConfig, footerConfig, sections = [] } = structuredClone(template.config);
  // These parts are replaced whole: sections, hero and footer that the record had before are lost.
  // Each section gets a new id, since the ids in a template repeat from store to store, and the
  // page builder is switched on whatever the record said.
  Object.assign(record, {
    heroConfig,
    footerConfig,
    sections: sections.map((one) => ({ ...one, id: newSectionId() })),
    usePageBuilder: true,
  });
  // A template without defaults simply fills nothing.
  const { itemLabelPlural, itemIcon, itemDisplayMode, deliveryType, paymentMode } = template.defaults ?? {};
  // Bare field names in the order of the calls below, so "itemIcon" and not "storeInfo.itemIcon".
  const filled: string[] = [];
  // Writes only if the template has a value and the place holds nothing; "" counts as nothing. A
  // record from newStore given "moda" gets all five names back, but one that already says
  // itemLabelPlural "Roupas" keeps it and gets the other four.
  const fill = <T extends object>(place: T, name: keyof T & string, value?: string) => {
    if (!value || place[name]) return;
    Object.assign(place, { [name]: value });
    filled.push(name);
  };
  // The assignment creates storeInfo on the record itself if it is missing, which is why this call
  // must precede the next one, where storeInfo is taken for granted.
  fill((record.storeInfo ??= {}), "itemLabelPlural", itemLabelPlural);
  fill(record.storeInfo, "itemIcon", itemIcon);
  fill(record, "itemDisplayMode", itemDisplayMode);
  // Here too a missing delivery object is created first, and it stays on the record even when
  // there is no value to fill.
  fill((record.delivery ??= {}), "deliveryType", deliveryType);
  fill(record, "paymentMode", paymentMode);
  return filled;
}
