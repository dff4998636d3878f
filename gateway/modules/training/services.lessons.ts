/*
 * Lessons on opening a service order, moving it through its stages and pricing the services, as
 * data for the training module.
 */
import type { LessonModule } from "./lessons.ts";

/**
 * The permissions need not start with the module's code: these lessons ask for "vendas.os" and
 * "cadastros.servico" keys. A company's modules are matched by `code`, and the user's rights by
 * `permission`, as two separate filters.
 */
const module: LessonModule = {
  code: "servicos",
  title: "Ordens de serviço",
  order: 80,
  lessons: [
    {
      id: "servicos.abrir",
      title: "Abrir uma ordem de serviço",
      summary: "Ela reúne o que o cliente pediu, o equipamento, as peças e a mão de obra.",
      instructions: [
        'Clique em "Incluir" e escolha o cliente.',
        "Descreva o problema e informe o equipamento.",
        "Salve e entregue o comprovante impresso ao cliente.",
      ],
      route: "/ordens-servico",
      permission: "vendas.os.cria",
    },
    {
      id: "servicos.andamento",
      title: "Acompanhar o andamento",
      summary: "O quadro mostra em que etapa cada ordem está e o que parou.",
      instructions: [
        'Na lista, escolha "Kanban por etapa".',
        "Arraste a ordem para a próxima etapa.",
        "Abra a ordem para acrescentar peças e serviços feitos.",
      ],
      route: "/ordens-servico",
      permission: "vendas.os.consulta",
    },
    {
      id: "servicos.catalogo",
      title: "Cadastrar os serviços que você presta",
      summary: "Com o preço no cadastro, orçamentos e ordens ficam prontos mais depressa.",
      instructions: [
        'Clique em "Incluir" e informe o nome e o preço.',
        "Para emitir NFS-e, informe também o código do serviço.",
        "Salve com Ctrl+S.",
      ],
      route: "/servicos",
      permission: "cadastros.servico.cria",
    },
  ],
};
/**
 * The steps between order numbers leave room for new modules: "crm" with 85 fits between this one
 * and "empresa" without renumbering.
 */
export default module;
