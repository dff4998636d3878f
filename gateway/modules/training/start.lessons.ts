/*
 * Lessons on finding, arranging and styling the screens, which apply to every user whatever his
 * group, as data for the training module.
 */
import type { LessonModule } from "./lessons.ts";

/**
 * No lesson here has a permission, so this module is never emptied by the permission filter. The
 * first three have no route either, since they are about the menu and the tabs rather than one
 * page. The tests answer the first three lessons by position and count four for a user without
 * rights, so a new lesson without a permission in another module would change that total.
 */
const module: LessonModule = {
  code: "inicio",
  title: "O básico",
  order: 10,
  lessons: [
    {
      id: "inicio.buscar",
      title: "Encontrar qualquer tela",
      summary: "O menu tem muitas telas. Você não precisa saber onde cada uma fica.",
      instructions: [
        "Aperte Ctrl+K, ou clique no campo de busca no alto do menu.",
        'Digite parte do nome, como "tag".',
        "Aperte Enter para abrir a primeira tela da lista.",
      ],
    },
    {
      id: "inicio.abas",
      title: "Trabalhar com várias telas abertas",
      summary: "Cada tela abre em uma aba e fica como você a deixou, mesmo com um cadastro pela metade.",
      instructions: [
        "Abra duas telas pelo menu e alterne entre elas pelas abas.",
        'Clique na aba com o botão direito e escolha "Fixar" para tê-la sempre à mão.',
        "Arraste as abas para mudar a ordem.",
      ],
    },
    {
      id: "inicio.menu",
      title: "Deixar o menu do seu jeito",
      summary: "Telas favoritas ficam no alto do menu e na página inicial. O que você não usa pode sumir.",
      instructions: [
        'No pé do menu, clique em "Personalizar menu".',
        "Marque com a estrela as telas que você usa todo dia.",
        "Desmarque as que não usa e salve.",
      ],
    },
    {
      id: "inicio.aparencia",
      title: "Escolher tema e tamanho das linhas",
      summary:
        "Tema claro ou escuro, linhas mais altas ou mais registros na tela. As escolhas acompanham você em outros aparelhos.",
      instructions: [
        'Abra "Preferências visuais" no menu da sua conta, no alto à direita.',
        "Mude o tema e a densidade: a página mostra na hora como fica.",
        "Salve.",
      ],
      route: "/preferencias",
    },
  ],
};
/**
 * Order 10 puts this module before "cadastros" with 20.
 */
export default module;
