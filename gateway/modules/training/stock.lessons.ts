/*
 * Lessons on registering products, taking in goods and correcting counts, as data for the training
 * module.
 */
import type { LessonModule } from "./lessons.ts";

/**
 * A company gets these lessons only if its request lists "estoque". Within them, each user sees
 * those whose permission he holds: one who may create products but not movements or adjustments
 * gets the first lesson alone.
 */
const module: LessonModule = {
  code: "estoque",
  title: "Estoque",
  order: 50,
  lessons: [
    {
      id: "estoque.produto",
      title: "Cadastrar um produto",
      summary: "Com o código de barras e o preço, o produto já pode ser vendido.",
      instructions: [
        'Clique em "Incluir" e informe a descrição, o código de barras e os preços.',
        "Confira o NCM: sem ele, a nota fiscal não sai.",
        "Salve com Ctrl+S.",
      ],
      route: "/produtos",
      permission: "estoque.produto.cria",
    },
    {
      id: "estoque.entrada",
      title: "Dar entrada em mercadorias",
      summary: "O estoque sobe, e o custo do produto acompanha a última compra.",
      instructions: [
        'Clique em "Incluir" e escolha o fornecedor.',
        "Acrescente os produtos com a quantidade e o custo.",
        "Salve e confira o novo estoque no cadastro do produto.",
      ],
      route: "/entradas",
      permission: "estoque.movimento.cria",
    },
    {
      id: "estoque.contagem",
      title: "Acertar o estoque depois de contar",
      summary: "O ajuste guarda quem contou, quando e o que mudou.",
      instructions: [
        'Clique em "Incluir" e escolha o local de estoque.',
        "Informe a quantidade contada de cada produto.",
        "Confira as diferenças e salve.",
      ],
      route: "/ajustes-estoque",
      permission: "estoque.ajuste.consulta",
    },
  ],
};
/**
 * `permission` is removed before a lesson is sent to the client, so it serves the gateway's filter
 * only.
 */
export default module;
