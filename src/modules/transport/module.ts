/*
 * Declares the transport module to the application: pages for MDF-e, CT-e and GNRE, and a command
 * that the Nfe screen offers to generate guides. The pages and the dialog are given as import
 * functions, so their code is loaded when first needed. For the command, the subject with its
 * notes passes through the conditions for showing and enabling it, and then becomes the ids handed
 * to the dialog.
 */
import type { Command } from "@/core/commands";
import { defineModule, screen } from "@/core/module";
import type { NoteSubject } from "@/modules/nfe/shared/NoteSubject";

/**
 * Kept together because the GNRE icon serves both its page and the command on notes.
 */
const icons = { cte: "ri-truck-line", mdfe: "ri-road-map-line", gnre: "ri-bank-line" };

/** The open note has ICMS that the sale owes to the state of the customer; of a list the server finds out. */
const mayOweElsewhere = ({ inDetail, notas: [note = {}] }: NoteSubject): boolean =>
  !inDetail ||
  (note.situacao === "AUTORIZADA" && Boolean(Number(note.valorIcmsIntereDestino) || Number(note.valorIcmsSt)));

export default defineModule({
  key: "transport",
  pages: [
    screen("Mdfe", {
      path: "/mdfe",
      title: "MDF-e",
      icon: icons.mdfe,
      right: "fiscal.mdfe",
      group: "fiscal",
      description: "Manifestos das viagens, da saída ao encerramento",
      searchText: "frete transporte",
      load: () => import("./mdfe/Mdfe.vue"),
    }),
    screen("Cte", {
      path: "/cte",
      title: "CT-e",
      icon: icons.cte,
      right: "fiscal.cte",
      group: "fiscal",
      description: "Fretes que a empresa faz para outros",
      searchText: "conhecimento de transporte",
      load: () => import("./cte/Cte.vue"),
    }),
    screen("Gnre", {
      path: "/gnre",
      title: "GNRE",
      icon: icons.gnre,
      right: "fiscal.gnre",
      group: "fiscal",
      description: "Guias de ICMS devido a outros estados",
      searchText: "imposto difal",
      load: () => import("./gnre/Gnre.vue"),
    }),
  ],
  screens: { NfeGeraGnre: () => import("./gnre/NfeGeraGnre.vue") },
  commands: {
    Nfe: [
      {
        cmd: "geraGnre",
        text: "Gerar guia GNRE",
        icon: icons.gnre,
        // In a list the last condition is always true, so there only the type and the right
        // decide.
        when: (subject) => subject.tipo === "nfe" && subject.can("fiscal.gnre.cria") && mayOweElsewhere(subject),
        // Gives the reason as text while a list has no note chosen, and false otherwise. An open
        // note never turns it off.
        isOff: ({ inDetail, notas }) => !inDetail && !notas.length && "Escolha as notas",
        component: () => import("./gnre/NfeGeraGnre.vue"),
        props: ({ notas }) => ({ nfeIds: notas.map(({ id }) => id) }),
      },
    ] satisfies Command<NoteSubject>[],
  },
});
