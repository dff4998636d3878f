/** Which commands a note offers, by its family and situation. Returns and reprints are new NF-e, whatever they are made from. */
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import type { OptionsMenuEntry } from "@/core/kit/OptionsMenu.vue";
import { noteKind } from "@/modules/nfe/shared/noteKinds";

/**
 * An entry without `when` is offered, because `offered` fills in `true` for a missing one.
 */
type Entry = OptionsMenuEntry & { when?: boolean };
/**
 * Keeps the order of the array, so that is also the order of the menu. `when` is taken off after
 * the filter has read it, and the menu gets plain entries.
 */
const offered = (entries: Entry[]): OptionsMenuEntry[] =>
  entries.filter(({ when = true }) => when).map(({ when: _1, ...entry }) => entry);

/** ICMS that the sale owes to the state of the customer. */
const owesElsewhere = ({ valorIcmsIntereDestino, valorIcmsSt }: NfeJson): boolean =>
  Boolean(Number(valorIcmsIntereDestino) || Number(valorIcmsSt));

/**
 * Builds the menu of a single note. `noteKind` turns `tipo` into family flags, `may` is asked with
 * the name of an action, and the last two arguments gate what makes a new NF-e or a guide. A typed
 * return ("nfe", "dev", DIGITADA) for a user who may change and create gets two entries: add notes
 * to the return, and clone.
 */
export function noteOptions(
  tipo: string,
  note: NfeJson,
  may: (action: string) => boolean,
  mayMakeNfe: boolean,
  mayMakeGuide = false,
): OptionsMenuEntry[] {
  // A note without a status gets "", which matches none of the comparisons below. What then
  // remains are the entries that ask for no status, such as cloning, or for an incoming note with
  // a `chave` the XML and the SEFAZ query.
  const { situacao = "", chave, finalidadeEmissao } = note;
  const { isConsumerNote: isNfce, isIncoming: isEntrada } = noteKind(tipo);
  const isAuthorised = situacao === "AUTORIZADA";
  // Either status counts, whatever the family; entries that are meant for one family test
  // `isEntrada` themselves.
  const isSettled = isAuthorised || situacao === "ACEITA";
  // PENDENTE means different things by family. On an incoming note it opens the events for the
  // recipient, on the company's own note with a `chave` it offers to recover the protocol. So the
  // family is part of this flag, and the entries that use it need not test it again.
  const isWaiting = isEntrada && situacao === "PENDENTE";
  // Confirmation is still offered once an incoming note is ACEITA, while the other three events
  // end with PENDENTE. The guide needs a tax above or below zero: "0.00", null and a missing value
  // all count as nothing owed.
  return offered([
    {
      text: "Cancelar nota",
      icon: "ri-close-circle-line",
      cmd: "cancelar",
      when: !isEntrada && isAuthorised && may("cancela"),
    },
    { text: "Enviar XML", icon: "ri-mail-send-line", cmd: "enviaXml", when: isSettled },
    {
      text: "Baixar XML",
      icon: "ri-download-2-line",
      cmd: "downloadXml",
      when: isSettled || (isEntrada && Boolean(chave)),
    },
    { text: "Gerar devolução", icon: "ri-arrow-go-back-line", cmd: "geraDevolucao", when: isSettled && mayMakeNfe },
    {
      text: "Adicionar notas à devolução",
      icon: "ri-file-add-line",
      cmd: "adicionaNotasDevolucao",
      when: tipo === "nfe" && finalidadeEmissao === "dev" && situacao === "DIGITADA" && may("altera"),
    },
    {
      text: "Gerar guia GNRE",
      icon: "ri-bank-line",
      cmd: "geraGnre",
      when: tipo === "nfe" && isAuthorised && mayMakeGuide && owesElsewhere(note),
    },
    { text: "Clonar nota", icon: "ri-file-copy-line", cmd: "duplicaNF", when: !isEntrada && may("cria") },
    {
      text: "Recuperar protocolo",
      icon: "ri-refresh-line",
      cmd: "recuperaProtocolo",
      when: !isEntrada && Boolean(chave) && situacao === "PENDENTE",
    },
    { text: "NF-e vinculadas", icon: "ri-links-line", cmd: "verVinculadas", when: isSettled },
    {
      text: "NF-e de reimpressão",
      icon: "ri-file-list-3-line",
      cmd: "reimpressao",
      when: isNfce && isAuthorised && mayMakeNfe,
    },
    {
      text: "Alterações de preços",
      icon: "ri-price-tag-3-line",
      cmd: "alteracaoPreco",
      when: isEntrada && situacao === "ACEITA",
    },
    {
      text: "Consultar situação na SEFAZ",
      icon: "ri-search-line",
      cmd: "consultaSituacao",
      when: isEntrada && Boolean(chave),
    },
    {
      text: "Desfazer aceite",
      icon: "ri-arrow-go-back-line",
      cmd: "desfazAceite",
      when: isEntrada && situacao === "ACEITA" && may("aceita"),
    },
    {
      text: "Confirmação da Operação",
      icon: "ri-check-double-line",
      cmd: "evtConfirmacao",
      when: (isWaiting || situacao === "ACEITA") && isEntrada && may("aceita"),
    },
    { text: "Ciência da Operação", icon: "ri-eye-line", cmd: "evtCiencia", when: isWaiting && may("aceita") },
    {
      text: "Desconhecimento da Operação",
      icon: "ri-question-line",
      cmd: "evtDesconhecimento",
      when: isWaiting && may("aceita"),
    },
    {
      text: "Operação não Realizada",
      icon: "ri-forbid-line",
      cmd: "evtNaoRealizada",
      when: isWaiting && may("aceita"),
    },
  ]);
}

/**
 * Builds the menu above the list. Family and permission decide whether an entry is there at all;
 * the number of selected notes only disables it, with a hint that says what to choose. The status
 * of the selected notes is not looked at here.
 */
export function listOptions(
  tipo: string,
  selected: readonly NfeJson[],
  may: (action: string) => boolean,
  mayMakeNfe: boolean,
  mayMakeGuide = false,
) {
  const { isConsumerNote: isNfce, isIncoming: isEntrada } = noteKind(tipo);
  // True when the entry has to be disabled: with nothing selected as well as with two or more
  // notes.
  const one = selected.length !== 1;
  const none = !selected.length;
  // Spread into an entry. The hint is there only while the entry is disabled: with two notes
  // selected, `needs(none, …)` gives `disabled: false` and no hint.
  const needs = (disabled: boolean, hint: string) => ({ disabled, hint: disabled ? hint : undefined });
  // The commands are not all those of `noteOptions`: a return is `geraDevolucaoNF` here and
  // `geraDevolucao` there, so a handler must know both. The reprint has no `needs` and can be
  // chosen with an empty selection.
  const entries = [
    {
      text: "Consultar notas na SEFAZ",
      iconClass: "ri-download-cloud-2-line",
      command: "importaSefaz",
      when: isEntrada && may("cria"),
    },
    {
      text: "Importar pela chave",
      iconClass: "ri-key-2-line",
      command: "importaChave",
      when: isEntrada && may("cria"),
    },
    { text: "Importar XML", iconClass: "ri-upload-2-line", command: "importaXml", when: may("cria") },
    {
      text: "Importar foto da nota",
      iconClass: "ri-camera-line",
      command: "importaFoto",
      when: isEntrada && may("cria"),
    },
    { text: "Imprimir DANFE", iconClass: "ri-printer-line", command: "imprimir", ...needs(one, "Escolha uma nota") },
    {
      text: "Autorizar",
      iconClass: "ri-send-plane-line",
      command: "autoriza",
      when: !isEntrada && may("emite"),
      ...needs(one, "Escolha uma nota"),
    },
    {
      text: "Clonar",
      iconClass: "ri-file-copy-line",
      command: "duplicaNF",
      when: !isEntrada && may("cria"),
      ...needs(one, "Escolha uma nota"),
    },
    { text: "Enviar XML", iconClass: "ri-mail-send-line", command: "enviaXml", ...needs(none, "Escolha as notas") },
    {
      text: "Gerar devolução",
      iconClass: "ri-arrow-go-back-line",
      command: "geraDevolucaoNF",
      when: mayMakeNfe,
      ...needs(none, "Escolha as notas"),
    },
    {
      text: "NF-e de reimpressão",
      iconClass: "ri-file-list-3-line",
      command: "reimpressao",
      when: isNfce && mayMakeNfe,
    },
    {
      text: "Gerar guia GNRE",
      iconClass: "ri-bank-line",
      command: "geraGnre",
      when: tipo === "nfe" && mayMakeGuide,
      ...needs(none, "Escolha as notas"),
    },
  ];
  // Same rule as in `offered`, for entries that carry `iconClass` and `command` instead of `icon`
  // and `cmd`.
  return entries.filter(({ when = true }) => when).map(({ when: _1, ...entry }) => entry);
}
