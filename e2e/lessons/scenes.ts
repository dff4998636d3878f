// What each lesson shows, by the lesson's id in the *.lessons.ts files. Those that change how the system looks come last, since
// all are played by the same user.
import type { Stage } from "./stage.ts";

interface Scene {
  /** Where it begins. */
  path?: string;
  /**
   * Resolves when the lesson is over, and the recording ends right after. A closing pause
   * therefore keeps the result in view for the viewer.
   */
  play: (stage: Stage) => Promise<void>;
}

/**
 * Each key is also the name that selects the scene on the command line and the name of its video
 * file. The scenes are played in the written order, so one that changes menu or theme must not
 * move ahead of those that show the usual look.
 */
export const scenes: Record<string, Scene> = {
  "inicio.buscar": {
    // Without a path the scene begins on the start page.
    async play({ say, press, type, pause }) {
      await say("Aperte Ctrl+K para buscar no menu");
      await press("Control+k");
      await say("Digite parte do nome da tela");
      // Typing goes to whatever has the focus, so this relies on Ctrl+K having put it in the
      // search field.
      await type("tag");
      await say("Enter abre a primeira da lista");
      await press("Enter");
      await pause(2);
    },
  },
  "inicio.abas": {
    async play({ page, say, click, pause }) {
      // The shortcuts belong to the start page, which is why the scene goes back to the "Início"
      // tab before it opens the second page.
      const shortcut = (name: string) =>
        page.getByRole("navigation", { name: "Atalhos" }).getByRole("link", { name, exact: true });
      const tab = (name: string) => page.getByRole("tab", { name, exact: true });
      await say("Cada tela abre em uma aba");
      await click(shortcut("Tags"));
      await click(tab("Início"));
      await click(shortcut("Pessoas"));
      await say("Alterne entre elas quando quiser");
      await click(tab("Tags"));
      await say("Com o botão direito, fixe as que você mais usa");
      // The right button opens the tab's own menu, where "Fixar" is found.
      await click(tab("Tags"), "right");
      await click(page.getByRole("menuitem", { name: "Fixar" }));
      await pause(1.5);
    },
  },
  "cadastros.incluir": {
    path: "/tags",
    async play({ page, say, click, type, press, pause }) {
      await say("Clique em Incluir e preencha");
      await click(page.getByRole("button", { name: "Incluir" }));
      // No field is clicked first: the form must open with the focus in the field for the name.
      await type("CLIENTE FIEL");
      await say("Salve com Ctrl+S");
      await press("Control+s");
      await pause(2);
    },
  },
  "cadastros.filtrar": {
    path: "/tags",
    async play({ page, say, click, type, pause }) {
      await say("Escolha um filtro pronto, ou monte o seu");
      await click(page.getByRole("button", { name: /^Ativas/ }));
      await click(page.getByRole("button", { name: /^Tipo/ }));
      // The choice may be drawn as an option or as a checkbox, and either is accepted. first() is
      // needed because a click on a locator that matches both would fail.
      await click(
        page
          .getByRole("option", { name: "Pessoas" })
          .or(page.getByRole("checkbox", { name: "Pessoas" }))
          .first(),
      );
      // Closes the list of types, which could otherwise lie over the button for saved filters.
      await page.keyboard.press("Escape");
      await say("Guarde a busca que você repete");
      await click(page.getByRole("button", { name: /^Filtros salvos/ }));
      await click(page.getByText("Salvar filtro atual"));
      await type("Tags de clientes");
      // Limited to the dialog, so that no other "Salvar" on the page can match.
      await click(page.getByRole("dialog").getByRole("button", { name: "Salvar" }));
      await pause(2);
    },
  },
  "cadastros.pessoa": {
    path: "/pessoas",
    async play({ page, say, click, type, press, pause }) {
      await click(page.getByRole("button", { name: "Incluir" }));
      await say("Digite o CNPJ: o sistema busca o resto");
      // The number is typed into the field that has the focus when the form opens. The pause after
      // it leaves time for the lookup to fill in the rest, which the viewer should see before the
      // form is saved.
      await type("45723174000110");
      await pause(2);
      await say("Confira, complete e salve com Ctrl+S");
      await press("Control+s");
      await pause(2);
    },
  },
  "empresa.dados": {
    path: "/configuracoes",
    async play({ page, say, click, pause }) {
      await say("Confira os dados que saem nos documentos");
      // The tabs are only shown. Nothing is changed before saving, so the company's data stay as
      // they were for the lessons that follow.
      await click(page.getByRole("tab", { name: "Endereço" }));
      await say("Em Fiscal, o regime tributário e o certificado digital");
      await click(page.getByRole("tab", { name: "Fiscal" }));
      await pause(1);
      await say("Salve as mudanças");
      await click(page.getByRole("button", { name: "Salvar" }));
      await pause(2);
    },
  },
  "empresa.equipe": {
    path: "/usuarios",
    async play({ page, say, click, type, press, pause }) {
      await click(page.getByRole("button", { name: "Incluir" }));
      await say("Nome, e-mail e grupo de quem vai entrar");
      await type("Olívia Ramos");
      // Tab moves from name to e-mail and on to the group, so the scene depends on the order of
      // the fields in the form.
      await press("Tab");
      await type("olivia@serraazul.example");
      await press("Tab");
      await type("Vendas");
      // Gives the list of groups time to narrow down to "Vendas" before Enter takes the choice.
      await pause(1);
      await press("Enter");
      await say("Ao salvar, o convite segue por e-mail");
      await press("Control+s");
      await pause(2);
    },
  },
  "inicio.menu": {
    async play({ page, say, click, pause }) {
      await say("Deixe o menu do seu jeito");
      await click(page.getByRole("button", { name: "Personalizar menu" }));
      const dialog = page.getByRole("dialog", { name: "Personalizar menu" });
      await say("A estrela leva a tela para o alto do menu");
      // The exact name is that of the star for "Pessoas"; the checkboxes in the same dialog decide
      // what is shown.
      await click(dialog.getByRole("button", { name: "Pessoas no início do menu", exact: true }));
      await say("O que você não usa pode sumir");
      // This click turns "Tags" off and the change is saved for the user. A scene that needs that
      // menu entry must come before this one.
      await click(dialog.getByRole("checkbox", { name: "Tags", exact: true }));
      await click(dialog.getByRole("button", { name: "Salvar" }));
      await pause(1.5);
    },
  },
  "inicio.aparencia": {
    path: "/preferencias",
    async play({ page, say, click, pause }) {
      // The theme shows as soon as it is picked, before anything is saved, so the pause below lets
      // the viewer see it.
      await say("Escolha o tema: a página mostra na hora como fica");
      await click(page.getByLabel("Tema Visual"));
      await click(page.getByRole("option", { name: "Escuro", exact: true }));
      await pause(1);
      await say("Com a densidade compacta cabem mais registros na tela");
      await click(page.getByLabel("Densidade"));
      await click(page.getByRole("option", { name: /^Compacta/ }));
      await say("Salve para levar as escolhas a outros aparelhos");
      // Saving keeps the dark theme and the compact density for this user, so any scene added
      // after this one would be recorded with them.
      await click(page.getByRole("button", { name: "Salvar" }));
      await pause(1.5);
    },
  },
};
