/** The sample shop's site at `site.localhost`, for trying the chat and for teaching assistants. */
export const SAMPLE_SITE = "site.localhost";
/**
 * Goes unescaped into the title element and into double-quoted strings of the page's script, so it
 * must stay free of quotes, backslashes and angle brackets.
 */
export const SITE_NAME = "Empório Serra Azul";

/**
 * One page of the shop. The host turns it into a hidden article and a link in the header.
 */
export interface SitePage {
  /**
   * Compared with the browser's pathname, so it starts with a slash and has no query. It must be
   * unique, since only the first article with a path is ever shown.
   */
  path: string;
  title: string;
  /** Paragraphs. */
  text: string[];
}

/**
 * The order here is the order of the header links, and the first one is styled as the shop's name.
 * The entry for "/" must stay: unknown paths fall back to it.
 */
export const sampleSite: SitePage[] = [
  {
    path: "/",
    title: SITE_NAME,
    text: [
      "Queijos artesanais, café especial e doces de Minas, direto de quem faz.",
      "Neste mês, a caixa de degustação com cinco queijos sai por R$ 149,00. Entregamos em todo o Sudeste.",
    ],
  },
  {
    path: "/produtos",
    title: "Produtos",
    text: [
      "Queijo Canastra curado, peça de 1 kg: R$ 98,00. Queijo meia cura, peça de 800 g: R$ 62,00.",
      "Café Serra Azul, torra média, pacote de 500 g em grãos ou moído: R$ 44,00.",
      "Montamos cestas para empresas a partir de 20 unidades. O orçamento fica pronto em dois dias úteis.",
    ],
  },
  {
    path: "/entrega",
    title: "Entrega e trocas",
    text: [
      "O prazo de entrega é de 2 dias úteis em Belo Horizonte e de 5 dias úteis nos outros estados do Sudeste.",
      "O frete é grátis em compras acima de R$ 250,00 para Belo Horizonte e região.",
      "Trocas podem ser pedidas em até 7 dias após a entrega. Produto que chega danificado é reposto sem custo.",
    ],
  },
  {
    path: "/sobre",
    title: "Sobre nós",
    text: [
      "O empório começou em 1998, na garagem de Antônio e Célia. Hoje compramos de 34 produtores da serra.",
      "Todos os queijos têm o selo de inspeção e a data de cura na embalagem.",
    ],
  },
  {
    path: "/contato",
    title: "Contato",
    text: [
      "A loja fica na Rua dos Jacarandás, 210, em Belo Horizonte. Abrimos de segunda a sábado, das 8h às 18h.",
      "Aceitamos Pix, cartão de débito e cartão de crédito em até 3 vezes sem juros.",
    ],
  },
];
