/** What can be done with CT-e from the menus of their screen. Other areas add theirs in their `module.ts`. */

import type { Command } from "@/core/commands";
import { STATE } from "../shared/ladingCodes";
import type { CteService, ShownCte } from "./CteService";
import type { CteFlows } from "./useCte";

/** What the commands are about. */
export interface CteSubject {
  /** The one in the form. */
  cte: ShownCte;
  /** The form is open, not the list. */
  inDetail: boolean;
  service: CteService;
  flows: CteFlows;
  may: (action: string) => boolean;
}

/**
 * The subject carries a CT-e while the list is on screen too, so its state alone is not enough and
 * inDetail has to hold as well.
 */
const isAuthorised = ({ inDetail, cte }: CteSubject) => inDetail && cte.situacao === STATE.authorised;

export const cteCommands: Command<CteSubject>[] = [
  {
    cmd: "corrigir",
    text: "Carta de correção",
    icon: "ri-edit-box-line",
    when: (subject) => isAuthorised(subject) && subject.may("emite"),
    // The dynamic import loads this dialog when the command asks for it, not together with the
    // menus.
    component: () => import("./CteCorrige.vue"),
    props: ({ service, flows }) => ({ service, flows }),
  },
  {
    cmd: "xml",
    text: "Baixar XML",
    icon: "ri-download-2-line",
    // The XML itself serves as the condition, so the command is offered just when baixaXml has
    // something to save.
    when: ({ inDetail, cte }) => inDetail && cte.xmlAutorizacao,
    run: ({ flows }) => flows.baixaXml(),
  },
  {
    cmd: "protocolo",
    text: "Consultar protocolo",
    icon: "ri-search-line",
    // A key is enough here, whatever the state, so a CT-e that is not authorised can be asked
    // about too.
    when: ({ inDetail, cte }) => inDetail && cte.chave,
    run: ({ flows }) => flows.consulta(),
  },
  {
    cmd: "status",
    text: "Status da SEFAZ",
    icon: "ri-pulse-line",
    when: ({ inDetail }) => inDetail,
    run: ({ flows }) => flows.statusSefaz(),
  },
  {
    cmd: "cancelar",
    text: "Cancelar",
    icon: "ri-close-circle-line",
    when: (subject) => isAuthorised(subject) && subject.may("cancela"),
    component: () => import("./CteCancela.vue"),
    props: ({ flows }) => ({ flows }),
  },
  {
    cmd: "importar",
    text: "Importar XML",
    icon: "ri-upload-2-line",
    // Importing needs no open CT-e, so it belongs to the list and asks for the right to create.
    when: ({ inDetail, may }) => !inDetail && may("cria"),
    component: () => import("./CteImportaXml.vue"),
    props: ({ service }) => ({ service }),
  },
];
