/** What can be done with notes from the menus of their screens. Other areas add theirs in their `module.ts`. */
import type { Command } from "@/core/commands";
import type CrudScreen from "@/core/crud/CrudScreen.vue";
import { noteKinds } from "./shared/noteKinds";
import type { NfeService } from "./shared/NfeService";
import type { NoteSubject } from "./shared/NoteSubject";
import type { NoteForm } from "./useNote";

/**
 * What each command is judged by and works on: `when` and `isOff` read the notes and the rights,
 * while `run` and `props` use the service, the form and the screen. `notas` holds the open note
 * first when `inDetail` is set, and otherwise the selected rows, which may be none.
 */
export interface NoteCommandSubject extends NoteSubject {
  service: NfeService;
  form: NoteForm;
  screen: InstanceType<typeof CrudScreen> | null;
  /** What may be done with notes of this family. */
  may: (action: string) => boolean;
  choosePhoto: () => void;
}
type Subject = NoteCommandSubject;

const isIncoming = ({ tipo }: Subject) => noteKinds[tipo].isIncoming;
const isConsumerNote = ({ tipo }: Subject) => noteKinds[tipo].isConsumerNote;
/**
 * Asks for the right to create an NF-e whatever family is on the screen, which `may` could not do,
 * as it answers for the family shown. A return or reprint made from a consumer note therefore
 * depends on this right.
 */
const mayMakeNfe = ({ can }: Subject) => can("fiscal.nfe.cria");

/** The open note stands so. */
const isOpenAs =
  (...situations: string[]) =>
  ({ inDetail, notas }: Subject) =>
    inDetail && situations.includes(notas[0]?.situacao ?? "");
/**
 * False in a list even if the selected row is authorised, because `isOpenAs` requires `inDetail`.
 * A note without a situation counts as "" and matches none.
 */
const isAuthorised = isOpenAs("AUTORIZADA");
/** The authority has not answered yet, or the document that it took is missing here. */
const lacksProtocol = (subject: Subject) =>
  isOpenAs("PENDENTE")(subject) || (isOpenAs("AUTORIZADA", "CANCELADA")(subject) && !subject.notas[0]!.xmlAutorizacao);
const isSettled = isOpenAs("AUTORIZADA", "ACEITA");
/** A supplier's note that nobody has accepted or refused yet. */
const waits = (subject: Subject) => isIncoming(subject) && isOpenAs("PENDENTE")(subject) && subject.may("aceita");
/**
 * An empty key counts as no key.
 */
const hasKey = ({ inDetail, notas }: Subject) => inDetail && Boolean(notas[0]?.chave);

/**
 * Gives false when the command can be used, and otherwise the hint to show. No row and two rows
 * both give the hint; an open note never does, since it is itself the choice.
 */
const lacksOne = ({ inDetail, notas }: Subject) => !inDetail && notas.length !== 1 && "Escolha uma nota";
const lacksAny = ({ inDetail, notas }: Subject) => !inDetail && !notas.length && "Escolha as notas";

/** For windows about one note: the open one, else the row that is selected. */
const ofOne = async ({ service, form }: Subject) => ((await form.ensureOpen()) ? { service } : undefined);
/**
 * The same wait as in `ofOne`, for windows that also act on the form. When `ensureOpen` yields
 * nothing truthy there are no props.
 */
const withForm = async ({ service, form }: Subject) => ((await form.ensureOpen()) ? { service, form } : undefined);

/**
 * The order here is the order of the menu. An entry either acts at once through `run` or opens a
 * window through `component`, whose import is a function so that the dialog is loaded only when
 * wanted. Entries without `text` are not listed in the menu and are reached by their `cmd`.
 */
export const noteCommands: Command<Subject>[] = [
  {
    cmd: "importaSefaz",
    text: "Consultar notas na SEFAZ",
    icon: "ri-download-cloud-2-line",
    when: (subject) => !subject.inDetail && isIncoming(subject) && subject.may("cria"),
    run: ({ form }) => form.importaSefaz(),
  },
  {
    cmd: "importaChave",
    text: "Importar pela chave",
    icon: "ri-key-2-line",
    when: (subject) => !subject.inDetail && isIncoming(subject) && subject.may("cria"),
    component: () => import("./dialogs/NfeImportaChave.vue"),
    props: ({ service, form }) => ({ service, form }),
  },
  {
    cmd: "importaXml",
    text: "Importar XML",
    icon: "ri-upload-2-line",
    // Unlike the other imports this one does not ask for an incoming family, so notes of the
    // company's own can be imported too.
    when: ({ inDetail, may }) => !inDetail && may("cria"),
    component: () => import("./dialogs/NfeImportaXml.vue"),
    props: ({ service }) => ({ service }),
  },
  {
    cmd: "importaFoto",
    text: "Importar foto da nota",
    icon: "ri-camera-line",
    when: (subject) => !subject.inDetail && isIncoming(subject) && subject.may("cria"),
    run: ({ choosePhoto }) => choosePhoto(),
  },
  {
    cmd: "imprimir",
    text: "Imprimir DANFE",
    icon: "ri-printer-line",
    when: ({ inDetail }) => !inDetail,
    isOff: lacksOne,
    run: ({ form }) => form.imprimir(),
  },
  {
    cmd: "autoriza",
    text: "Autorizar",
    icon: "ri-send-plane-line",
    when: (subject) => !subject.inDetail && !isIncoming(subject) && subject.may("emite"),
    isOff: lacksOne,
    run: ({ form }) => form.autoriza(),
  },
  {
    cmd: "cancelar",
    text: "Cancelar nota",
    icon: "ri-close-circle-line",
    when: (subject) => isAuthorised(subject) && !isIncoming(subject) && subject.may("cancela"),
    component: () => import("./dialogs/NfeCancelamento.vue"),
    props: withForm,
  },
  {
    cmd: "enviaXml",
    text: "Enviar XML",
    icon: "ri-mail-send-line",
    // In a list the situations of the selected rows are not looked at; only an open note must be
    // authorised or accepted.
    when: (subject) => !subject.inDetail || isSettled(subject),
    isOff: lacksAny,
    component: () => import("./dialogs/NfeEnviaXml.vue"),
    // Passes the notes as they are, without `ensureOpen`, because several may be sent together.
    props: ({ service, notas }) => ({ service, notas }),
  },
  {
    cmd: "downloadXml",
    text: "Baixar XML",
    icon: "ri-download-2-line",
    // An incoming note needs only its key, so a pending one with a key offers the download but not
    // the sending. A note of the company's own must be authorised or accepted first.
    when: (subject) => isSettled(subject) || (isIncoming(subject) && hasKey(subject)),
    component: () => import("./dialogs/NfeDownloadXml.vue"),
    props: ofOne,
  },
  {
    cmd: "geraDevolucao",
    text: "Gerar devolução",
    icon: "ri-arrow-go-back-line",
    when: (subject) => mayMakeNfe(subject) && (!subject.inDetail || isSettled(subject)),
    isOff: lacksAny,
    component: () => import("./dialogs/NfeDevolucao.vue"),
    // `origem` tells the window where its notes come from: for the open record the list stays
    // empty, and from a list the selected rows go along.
    props: ({ service, inDetail, notas }) =>
      inDetail ? { service, origem: "record", nfSelected: [] } : { service, origem: "find", nfSelected: notas },
  },
  {
    cmd: "adicionaNotasDevolucao",
    text: "Adicionar notas à devolução",
    icon: "ri-file-add-line",
    // `isOpenAs` must come before the purpose is read: it is true only if there is a first note,
    // which makes the `!` after it hold.
    when: (subject) =>
      subject.tipo === "nfe" &&
      isOpenAs("DIGITADA")(subject) &&
      subject.notas[0]!.finalidadeEmissao === "dev" &&
      subject.may("altera"),
    component: () => import("./dialogs/NfeDevolucaoAdicionaNotas.vue"),
    props: ofOne,
  },
  {
    cmd: "duplicaNF",
    text: "Clonar nota",
    icon: "ri-file-copy-line",
    // No situation is asked for, so a draft or a cancelled note can be cloned as well.
    when: (subject) => !isIncoming(subject) && subject.may("cria"),
    isOff: lacksOne,
    run: ({ form }) => form.clonarNf(),
  },
  {
    cmd: "recuperaProtocolo",
    text: "Recuperar protocolo",
    icon: "ri-refresh-line",
    // A cancelled note with a key but no `xmlAutorizacao` gets this command; an authorised one
    // that has its XML does not. Without a key it is not offered, whatever the situation.
    when: (subject) => !isIncoming(subject) && hasKey(subject) && lacksProtocol(subject),
    component: () => import("./dialogs/NfeRecuperaProtocolo.vue"),
    props: withForm,
  },
  {
    cmd: "verVinculadas",
    text: "NF-e vinculadas",
    icon: "ri-links-line",
    when: isSettled,
    component: () => import("./dialogs/NfeMostraNfVinculada.vue"),
    props: ofOne,
  },
  {
    cmd: "reimpressao",
    text: "NF-e de reimpressão",
    icon: "ri-file-list-3-line",
    when: (subject) => isConsumerNote(subject) && mayMakeNfe(subject) && (!subject.inDetail || isAuthorised(subject)),
    component: () => import("./dialogs/NfceReimpressao.vue"),
    // The family is tested again here, so a note of another family yields no props even if `when`
    // was not consulted.
    props: (subject) =>
      isConsumerNote(subject) ? { service: subject.service, nfcesSelecionadas: subject.notas } : undefined,
  },
  {
    cmd: "alteracaoPreco",
    text: "Alterações de preços",
    icon: "ri-price-tag-3-line",
    when: (subject) => isIncoming(subject) && isOpenAs("ACEITA")(subject),
    run: ({ form }) => form.imprimirAlteracaoPreco(),
  },
  {
    cmd: "consultaSituacao",
    text: "Consultar situação na SEFAZ",
    icon: "ri-search-line",
    // Depends on the key and not on the situation, so it stays available after the note was
    // accepted or refused.
    when: (subject) => isIncoming(subject) && hasKey(subject),
    run: ({ form }) => form.consultaSituacaoSefaz(true),
  },
  {
    cmd: "desfazAceite",
    text: "Desfazer aceite",
    icon: "ri-arrow-go-back-line",
    when: (subject) => isIncoming(subject) && isOpenAs("ACEITA")(subject) && subject.may("aceita"),
    run: ({ form }) => form.desfazAceite(),
  },
  {
    cmd: "desfazRecusa",
    text: "Voltar para pendente",
    icon: "ri-arrow-go-back-line",
    // Both ways of turning a note down lead back from here, under the same right as accepting it.
    when: (subject) => isIncoming(subject) && isOpenAs("REJEITADA", "MANIFESTADA")(subject) && subject.may("aceita"),
    run: ({ form }) => form.desfazRecusa(),
  },
  {
    cmd: "evtConfirmacao",
    text: "Confirmação da Operação",
    icon: "ri-check-double-line",
    // Wider than `waits`: the confirmation can still be sent once the note is accepted, while the
    // three events below are offered only as long as it is pending.
    when: (subject) => isIncoming(subject) && isOpenAs("PENDENTE", "ACEITA")(subject) && subject.may("aceita"),
    run: ({ form }) => form.emitirEventoConfirmacao(),
  },
  {
    cmd: "evtCiencia",
    text: "Ciência da Operação",
    icon: "ri-eye-line",
    when: waits,
    run: ({ form }) => form.emitirEventoCiencia(),
  },
  {
    cmd: "evtDesconhecimento",
    text: "Desconhecimento da Operação",
    icon: "ri-question-line",
    when: waits,
    run: ({ form }) => form.emitirEventoDesconhecimento(),
  },
  {
    cmd: "evtNaoRealizada",
    text: "Operação não Realizada",
    icon: "ri-forbid-line",
    when: waits,
    // The only one of the four events that opens a window instead of being sent through the form
    // at once.
    component: () => import("./dialogs/NfeEventoNaoRealizada.vue"),
    props: ofOne,
  },
  {
    cmd: "aceitar",
    component: () => import("./dialogs/NfeEntradaAceiteWizard.vue"),
    // `screen` may still be null here, and it is handed on as `formNfe` without a check.
    props: ({ service, form, screen }) => ({ service, form, formNfe: screen }),
  },
  { cmd: "rejeitar", component: () => import("./dialogs/NfeEntradaRejeitaNota.vue"), props: withForm },
  { cmd: "evento", component: () => import("./dialogs/NfeEventosDetalhes.vue") },
];

/** Aliases of commands, as other screens call them. */
export const otherNames: Record<string, string> = {
  recuperaProcotolo: "recuperaProtocolo",
  enviaXmlCadastro: "enviaXml",
  geraDevolucaoNF: "geraDevolucao",
  mostrarChave: "importaChave",
  importaArquivo: "importaXml",
};

/** Flags by which other screens ask whether a dialog is open. */
export const windowFlags = {
  mostraNfceReimpressao: "reimpressao",
  mostrarRecuperaProtocolo: "recuperaProtocolo",
  mostraAdicionaNotasDevolucao: "adicionaNotasDevolucao",
  mostrarDownloadXML: "downloadXml",
  mostrarNotasVinculadas: "verVinculadas",
  mostrarGeraGnre: "geraGnre",
  mostrarImportacaoChave: "importaChave",
  mostraImportaXML: "importaXml",
  modalEventoNaoRealizada: "evtNaoRealizada",
};
