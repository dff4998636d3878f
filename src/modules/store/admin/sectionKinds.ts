/** The parts of which a store's home page can be made. */
export interface SectionKind {
  /**
   * The enum name of the section's type; no two entries in the list below share one.
   */
  type: string;
  /**
   * The full icon class with its "ri-" prefix, unlike the values in storeIcons.
   */
  icon: string;
  name: string;
  description: string;
  /**
   * The layouts to choose from, by their full enum names. Left out where the list gives no choice.
   */
  templates?: { value: string; text: string }[];
  /**
   * Given for the kinds that show products, services or categories: 8 for services, 12 for the
   * others.
   */
  itemCount?: number;
  /**
   * Set for banners, newsletter, testimonials and free text. The other kinds leave it undefined,
   * which reads as false.
   */
  hasContent?: boolean;
}
/**
 * Used by reference for the featured products, so a change to these objects would show there.
 */
const rows = [
  { value: "SECTION_TEMPLATE_CAROUSEL_ROW", text: "Em linha" },
  { value: "SECTION_TEMPLATE_GRID", text: "Em grade" },
];

/**
 * The readonly type keeps entries from being added or replaced through this name, but the objects
 * inside can still be changed. The category layouts are written short and completed by the map:
 * "TILE" becomes "SECTION_TEMPLATE_TILE".
 */
export const sectionKinds: readonly SectionKind[] = [
  {
    type: "SECTION_TYPE_FEATURED_PRODUCTS",
    icon: "ri-star-line",
    name: "Destaques",
    description: "Os produtos marcados como destaque",
    templates: rows,
    itemCount: 12,
  },
  {
    type: "SECTION_TYPE_ALL_PRODUCTS",
    icon: "ri-grid-line",
    name: "Todos os produtos",
    description: "O catálogo, com “Ver mais”",
    itemCount: 12,
  },
  {
    type: "SECTION_TYPE_SERVICES",
    icon: "ri-service-line",
    name: "Serviços",
    description: "O que a empresa faz",
    itemCount: 8,
  },
  {
    type: "SECTION_TYPE_CATEGORIES",
    icon: "ri-folder-line",
    name: "Categorias",
    description: "Atalhos com foto",
    itemCount: 12,
    templates: [
      ["CIRCULAR", "Círculos"],
      ["TILE", "Quadros"],
      ["HERO", "Fotos grandes"],
      ["SPLIT", "Foto ao lado"],
      ["COMPACT", "Compactas"],
    ].map(([name, text]) => ({ value: `SECTION_TEMPLATE_${name}`, text: text! })),
  },
  {
    type: "SECTION_TYPE_BANNER_ROW",
    icon: "ri-image-line",
    name: "Banners",
    description: "Fotos com link, lado a lado",
    hasContent: true,
  },
  {
    type: "SECTION_TYPE_BENEFITS",
    icon: "ri-shield-check-line",
    name: "Vantagens",
    description: "Entrega, pagamento, atendimento",
  },
  {
    type: "SECTION_TYPE_NEWSLETTER",
    icon: "ri-mail-line",
    name: "Novidades por e-mail",
    description: "Um campo para o e-mail do visitante",
    hasContent: true,
  },
  {
    type: "SECTION_TYPE_TESTIMONIALS",
    icon: "ri-chat-quote-line",
    name: "Depoimentos",
    description: "O que clientes dizem",
    hasContent: true,
  },
  {
    type: "SECTION_TYPE_CUSTOM_HTML",
    icon: "ri-code-s-slash-line",
    name: "Texto livre",
    description: "Seu próprio texto, com formatação",
    hasContent: true,
  },
];
