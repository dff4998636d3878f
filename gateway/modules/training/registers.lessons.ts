/*
 * Lessons on the habits that the registers share, such as including, filtering and saving, as data
 * for the training module.
 */
import type { LessonModule } from "./lessons.ts";

/**
 * The first two lessons open the same page, "/tags", under different permissions. A user who may
 * only consult tags sees how to filter them but not how to include one, and the percentage then
 * leaves the hidden lesson out of the whole.
 */
const module: LessonModule = {
  code: "cadastros",
  title: "Cadastros",
  order: 20,
  lessons: [
    {
      id: "cadastros.incluir",
      title: "Incluir e alterar um registro",
      summary: "Todos os cadastros funcionam do mesmo jeito. Quem aprende um conhece os outros.",
      instructions: [
        'Clique em "Incluir" e preencha o formulário. Enter leva ao próximo campo.',
        "Salve com Ctrl+S.",
        "De volta à lista, clique em uma linha para abrir o registro e alterá-lo.",
      ],
      route: "/tags",
      permission: "cadastros.tag.cria",
    },
    {
      id: "cadastros.filtrar",
      title: "Achar registros e guardar a busca",
      summary: "Uma busca que você repete todo dia pode ficar pronta, só para você ou para toda a empresa.",
      instructions: [
        "Digite no campo de busca da lista e aperte Enter.",
        "Acrescente filtros, como a situação ou o período.",
        "Salve o filtro com um nome. Ele passa a aparecer entre os filtros salvos.",
      ],
      route: "/tags",
      permission: "cadastros.tag.consulta",
    },
    {
      id: "cadastros.pessoa",
      title: "Cadastrar um cliente pelo CNPJ",
      summary: "Com o CNPJ, o sistema busca o nome, o endereço e o telefone da empresa.",
      instructions: [
        'Clique em "Incluir" e digite o CNPJ.',
        "Confira os dados que chegaram e complete o que falta.",
        "Salve com Ctrl+S.",
      ],
      route: "/pessoas",
      permission: "cadastros.pessoa.cria",
    },
  ],
};
/**
 * The lessons are shown in the order of the array, since only the modules are sorted by number.
 */
export default module;
