/*
 * Lessons on filling in the company's data and inviting the team, held as plain data for
 * lessons.ts to gather and training.rules.ts to offer.
 */
import type { LessonModule } from "./lessons.ts";

/**
 * Both lessons name a permission, and a module with no visible lesson is dropped. A user with
 * neither permission who asks for "inicio" and "empresa" therefore gets "inicio" alone.
 */
const module: LessonModule = {
  code: "empresa",
  title: "Empresa e equipe",
  order: 90,
  lessons: [
    {
      id: "empresa.dados",
      title: "Completar os dados da empresa",
      summary: "Eles saem nas notas fiscais, nos recibos e nos orçamentos.",
      instructions: [
        'Em "Empresa" e "Endereço", confira os dados e inclua a logomarca.',
        'Em "Fiscal", escolha o regime tributário e instale o certificado digital.',
        "Salve com Ctrl+S.",
      ],
      route: "/configuracoes",
      permission: "sistema.config.altera",
    },
    {
      id: "empresa.equipe",
      title: "Convidar a equipe",
      summary: "Cada pessoa entra com o próprio e-mail e vê só o que o grupo dela permite.",
      instructions: [
        'Em "Grupos de usuários", confira o que cada grupo pode fazer.',
        'Em "Usuários", clique em "Incluir", informe nome, e-mail e grupo e salve.',
        "A pessoa recebe um convite por e-mail e cria a própria senha.",
      ],
      route: "/usuarios",
      permission: "sistema.usuario.cria",
    },
  ],
};
/**
 * lessons.ts reads the `default` member of each collected file.
 */
export default module;
