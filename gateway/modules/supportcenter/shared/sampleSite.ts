/** The pages of a small shop's site at `site.localhost`: the chat is tried there, and assistants can learn from them. */
export const SAMPLE_SITE = "site.localhost";

export interface SitePage {
  path: string;
  title: string;
  /** Paragraphs. */
  text: string[];
}

export const sampleSite: SitePage[] = [
  {
    path: "/",
    title: "Casa Ipê",
    text: [
      "Móveis e utilidades de madeira de reflorestamento, feitos em Minas Gerais desde 1998.",
      "Neste mês, mesas de jantar em até 10 vezes sem juros. Entregamos em todo o Sudeste.",
    ],
  },
  {
    path: "/produtos",
    title: "Produtos",
    text: [
      "Mesa de jantar Serra, 6 lugares, em ipê ou freijó: a partir de R$ 2.890,00.",
      "Banco Vereda, 120 cm: R$ 640,00. Prateleira Trilho, 90 cm: R$ 218,00.",
      "Fazemos móveis sob medida. O orçamento fica pronto em dois dias úteis.",
    ],
  },
  {
    path: "/entrega",
    title: "Entrega e trocas",
    text: [
      "O prazo de entrega é de 7 dias úteis em Minas Gerais e de 12 dias úteis nos outros estados do Sudeste.",
      "O frete é grátis em compras acima de R$ 1.500,00 para Belo Horizonte e região.",
      "Trocas podem ser pedidas em até 30 dias após a entrega. Nós buscamos o produto sem custo.",
    ],
  },
  {
    path: "/sobre",
    title: "Sobre nós",
    text: [
      "A Casa Ipê começou na oficina de Antônio e Célia, em Tiradentes. Hoje são 34 pessoas e duas lojas.",
      "A garantia dos móveis é de cinco anos contra defeitos de fabricação.",
    ],
  },
  {
    path: "/contato",
    title: "Contato",
    text: [
      "Loja de Belo Horizonte: Rua dos Jacarandás, 210. De segunda a sexta das 9h às 18h, sábado das 9h às 13h.",
      "Loja de Tiradentes: Largo das Forras, 15. Todos os dias das 10h às 17h.",
    ],
  },
];
