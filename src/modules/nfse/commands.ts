/** What can be done with notes of services from the menus of their screen. Other areas add theirs in their `module.ts`. */
import type { Command } from "@/core/commands";
import type { ShownNfse } from "./shared/display";
import type { NfseService } from "./shared/NfseService";
import type { NfseFlows } from "./useNfse";

/** What the commands are about. */
export interface NfseSubject {
  /** The open note, or those selected in the list. */
  notas: ShownNfse[];
  /** The form is open, not the list. */
  inDetail: boolean;
  /**
   * Not read by any `when` here; it is handed on as a prop to the windows.
   */
  service: NfseService;
  flows: NfseFlows;
  /**
   * Asks whether the user has the right to an action; the commands below ask for "emite",
   * "cancela" and "cria".
   */
  may: (action: string) => boolean;
}

/**
 * Compared letter for letter, accent included, with the `situacao` of a shown note. The list
 * filter of the service uses other values, such as SITUACAO_AUTORIZADA.
 */
const ISSUED = ["AUTORIZADA", "CANCELADA", "SUBSTITUÍDA"];
/** The open note stands so. */
const isOpenAs =
  (...situations: string[]) =>
  ({ inDetail, notas }: NfseSubject) =>
    inDetail && situations.includes(notas[0]?.situacao ?? "");
/**
 * False in the list whatever is selected, since `isOpenAs` asks for the open form first.
 */
const isIssued = isOpenAs(...ISSUED);
const isAuthorised = isOpenAs("AUTORIZADA");

export const nfseCommands: Command<NfseSubject>[] = [
  {
    cmd: "imprimir",
    text: "Imprimir DANFSe",
    icon: "ri-printer-line",
    // The length serves as the condition: 0 hides the command, 1 or more shows it.
    when: ({ inDetail, notas }) => !inDetail && notas.length,
    run: ({ flows, notas }) => flows.imprimir(notas),
  },
  {
    cmd: "enviar",
    text: "Enviar por e-mail ou WhatsApp",
    icon: "ri-mail-send-line",
    // In the list a selection is enough, whatever the situation of its notes; in the form the note
    // must have been issued.
    when: (subject) => (subject.inDetail ? isIssued(subject) : subject.notas.length),
    component: () => import("./NfseEnvia.vue"),
    props: ({ service, notas }) => ({ service, notas }),
  },
  {
    cmd: "xml",
    text: "Baixar XML",
    icon: "ri-download-2-line",
    when: isIssued,
    // The `!` holds because `when` has matched the situation of `notas[0]`; with no note it
    // compares "" and fails.
    run: ({ flows, notas }) => flows.baixaXml(notas[0]!),
  },
  {
    cmd: "lote",
    text: "Consultar lote",
    icon: "ri-stack-line",
    when: isOpenAs("PROCESSANDO"),
    run: ({ flows }) => flows.consultarLote(),
  },
  {
    cmd: "substituir",
    text: "Substituir",
    icon: "ri-file-transfer-line",
    // Situation and right must both hold; the right is not asked for when the situation already
    // rules the command out.
    when: (subject) => isAuthorised(subject) && subject.may("emite"),
    component: () => import("./NfseSubstitui.vue"),
    props: ({ service, flows }) => ({ service, flows }),
  },
  {
    cmd: "cancelar",
    text: "Cancelar",
    icon: "ri-close-circle-line",
    when: (subject) => isAuthorised(subject) && subject.may("cancela"),
    component: () => import("./NfseCancela.vue"),
    props: ({ service, flows }) => ({ service, flows }),
  },
  {
    cmd: "clonar",
    text: "Clonar",
    icon: "ri-file-copy-line",
    // Does not look at the situation, so a rejected or cancelled note can be cloned too.
    when: ({ inDetail, may }) => inDetail && may("cria"),
    run: ({ flows }) => flows.clonar(),
  },
  {
    cmd: "competencia",
    text: "XMLs do mês",
    icon: "ri-folder-download-line",
    // Needs no selection, and the window does not receive `notas`: what is selected has no bearing
    // on it.
    when: ({ inDetail }) => !inDetail,
    component: () => import("./NfseDownloadCompetencia.vue"),
    props: ({ service }) => ({ service }),
  },
  {
    cmd: "importar",
    text: "Importar XML",
    icon: "ri-upload-2-line",
    when: ({ inDetail, may }) => !inDetail && may("cria"),
    component: () => import("./NfseImportaXml.vue"),
    props: ({ service }) => ({ service }),
  },
];
