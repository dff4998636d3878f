/** What can be done with manifests from the menus of their screen. Other areas add theirs in their `module.ts`. */
import type { MdfeJson } from "#schema/mdfe/mdfe_pb.js";
import type { Command } from "@/core/commands";
import { downloadFile } from "@/core/format/files";
import type { MdfeService } from "./MdfeService";
import type { MdfeFlows } from "./useMdfe";

/** What the commands are about. */
export interface MdfeSubject {
  /** The open manifest, or those selected in the list. */
  manifestos: MdfeJson[];
  /** The form is open, not the list. */
  inDetail: boolean;
  /**
   * Handed on through props to the dialogs that talk to the server themselves.
   */
  service: MdfeService;
  /**
   * Used by commands that change the open manifest, so that the record and the notices follow.
   */
  flows: MdfeFlows;
  imprimir: (mdfe?: MdfeJson) => unknown;
  may: (action: string) => boolean;
}

/**
 * While the form is open, manifestos holds the open manifest and would also count one, hence the
 * test of inDetail.
 */
const isOneRow = ({ inDetail, manifestos }: MdfeSubject) => !inDetail && manifestos.length === 1;

/**
 * The key names the file; a manifest that has no key yet is named by its id, as in "MDFe-12.xml".
 */
function downloadXml({ xmlAutorizacao = "", chave, id }: MdfeJson) {
  downloadFile(new Blob([xmlAutorizacao], { type: "application/xml" }), `MDFe-${chave || id}.xml`);
}

/**
 * An entry either acts at once through run, or names a component that is imported on demand and
 * gets its input from props. Where when is given, it decides whether the command is offered, and
 * run relies on it: manifestos[0]! holds only because when has made sure of a row or an open
 * manifest.
 */
export const mdfeCommands: Command<MdfeSubject>[] = [
  {
    cmd: "clonar",
    text: "Clonar para a próxima viagem",
    icon: "ri-file-copy-line",
    when: (subject) => isOneRow(subject) && subject.may("cria"),
    // Only the id is passed, since clonarMdfe fetches the whole manifest again.
    run: ({ flows, manifestos }) => flows.clonarMdfe(manifestos[0]!.id),
  },
  {
    cmd: "imprimir",
    text: "Imprimir DAMDFE",
    icon: "ri-printer-line",
    when: isOneRow,
    // Passes the selected row, as no manifest is open in the list.
    run: ({ imprimir, manifestos }) => imprimir(manifestos[0]),
  },
  {
    cmd: "uploadXML",
    text: "Importar XML",
    icon: "ri-upload-2-line",
    when: ({ inDetail, may }) => inDetail || may("cria"),
    component: () => import("./MdfeImportaXml.vue"),
    props: ({ service }) => ({ service }),
  },
  {
    cmd: "downloadXML",
    text: "Baixar XML",
    icon: "ri-download-2-line",
    // An empty or absent XML is falsy and hides the command, so no empty file is offered.
    when: ({ inDetail, manifestos }) => inDetail && manifestos[0]!.xmlAutorizacao,
    run: ({ manifestos }) => downloadXml(manifestos[0]!),
  },
  {
    cmd: "enviaEmailWhatsapp",
    text: "Enviar por e-mail/WhatsApp",
    icon: "ri-mail-send-line",
    // A missing situacao becomes the empty string, which is not in the list, so the command stays
    // hidden.
    when: ({ inDetail, manifestos }) => inDetail && ["AUTORIZADO", "ENCERRADO"].includes(manifestos[0]!.situacao ?? ""),
    component: () => import("./MdfeEnviaModal.vue"),
    props: ({ service }) => ({ service }),
  },
  {
    cmd: "encerrarEmOutraCidade",
    text: "Encerrar em outra cidade",
    icon: "ri-map-pin-line",
    // Needs all three: an open form, an authorised manifest and the right to issue.
    when: ({ inDetail, manifestos, may }) => inDetail && manifestos[0]!.situacao === "AUTORIZADO" && may("emite"),
    component: () => import("./MdfeOutraCidade.vue"),
    props: ({ flows }) => ({ flows }),
  },
  // About manifests that are not here, or not known to be out.
  {
    cmd: "recuperaProtocolo",
    text: "Recupera Protocolo",
    icon: "ri-cloud-line",
    component: () => import("./MdfeRecuperaProtocolo.vue"),
    // The key is filled in from the open manifest only; from the list the dialog starts with an
    // empty key, even if rows are selected.
    props: ({ service, inDetail, manifestos }) => ({ service, chave: inDetail ? manifestos[0]!.chave : "" }),
  },
  {
    cmd: "encerrarMdfe",
    text: "Encerrar MDFE não cadastrada",
    icon: "ri-stop-circle-line",
    component: () => import("./MdfeEncerra.vue"),
    props: ({ service }) => ({ service }),
  },
  { cmd: "cancelar", component: () => import("./MdfeCancela.vue"), props: ({ flows }) => ({ flows }) },
];
