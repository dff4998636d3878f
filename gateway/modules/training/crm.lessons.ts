/*
 * Lessons that follow a sales opportunity from its record through the next step to its closing, as
 * data that lessons.ts loads and sorts among the other modules.
 */
import type { LessonModule } from "./lessons.ts";

/**
 * Each lesson has a permission of its own, so users can see different parts of the module. With
 * "crm.deal.cria" alone, only the first lesson is offered and counted: once it is done, this
 * module's share is 1 of 1, not 1 of 3.
 */
const module: LessonModule = {
  code: "crm",
  title: "CRM",
  order: 85,
  lessons: [
    {
      id: "crm.oportunidade",
      title: "Registrar uma oportunidade",
      summary: "Toda venda que pode acontecer fica à vista, com valor e previsão.",
      instructions: [
        'Clique em "Incluir" e informe o cliente, o valor e a previsão de fechamento.',
        "Escolha a etapa do funil em que a conversa está.",
        "Salve com Ctrl+S.",
      ],
      route: "/oportunidades",
      permission: "crm.deal.cria",
    },
    {
      id: "crm.atividade",
      title: "Marcar o próximo passo",
      summary: "Uma oportunidade sem próximo passo costuma ser esquecida.",
      instructions: [
        'Clique em "Nova atividade" e escolha a oportunidade.',
        "Diga o que fazer e para quando.",
        "Marque a atividade como feita assim que terminar.",
      ],
      route: "/atividades",
      permission: "crm.activity.consulta",
    },
    {
      id: "crm.fechar",
      title: "Fechar uma oportunidade",
      summary: "Saber por que se perde ajuda a ganhar a próxima.",
      instructions: [
        'Abra a oportunidade e clique em "Fechar oportunidade".',
        'Escolha "Ganha" ou "Perdida".',
        "Se foi perdida, informe o motivo: os indicadores mostram os mais frequentes.",
      ],
      route: "/oportunidades",
      permission: "crm.deal.altera",
    },
  ],
};
/**
 * Order 85 places this module between "servicos" with 80 and "empresa" with 90.
 */
export default module;
