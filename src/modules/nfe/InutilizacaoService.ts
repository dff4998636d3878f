/*
 * Keeps the records that void a range of note numbers and sends them to the authority. One
 * description of the fields serves both the record and the columns of the list. Sending replaces
 * the open record with the answer, or throws when no final situation came back; the missing
 * numbers are asked for separately and leave the record alone.
 */
import { InutilizacaoService as calls } from "#schema/inutilizacao/inutilizacao_calls.js";
import type { InutilizacaoJson, NumerosFaltantesJson } from "#schema/inutilizacao/inutilizacao_pb.js";
import { gridColumns } from "@/core/fields/columns";
import { type Fields, OF } from "@/core/fields/fields";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { errorRecord, orAsItStands } from "@/core/services/errors";
import { noteKinds, ownNotes } from "@/modules/nfe/shared/noteKinds";
import { situationHtml } from "./noteLists";

/**
 * The choices follow ownNotes, in its order, so a kind added there can be chosen here too.
 */
export const models = ownNotes.map((value) => ({ value, label: noteKinds[value].nome, text: noteKinds[value].nome }));

export const voidingFields = {
  [OF]: "inutilizacao.Inutilizacao",
  situacao: { caption: "Situação" },
  modelo: { caption: "Documento", options: models },
  serie: { caption: "Série", type: "number" },
  numeroInicial: { caption: "Do número", type: "number" },
  numeroFinal: { caption: "Até o número", type: "number" },
  justificativa: { caption: "Justificativa" },
  protocolo: { caption: "Protocolo" },
  dataHoraAutorizacao: { caption: "Homologada em", type: "datetime" },
} satisfies Fields<InutilizacaoJson>;

/** Numbers of notes that nobody will use, told to the authority. */
export class InutilizacaoService extends BaseCrudService<InutilizacaoJson> {
  constructor() {
    super({
      calls,
      entityKey: "inutilizacao",
      fields: voidingFields,
      findGridColumns: gridColumns(voidingFields, {
        modelo: { width: 110 },
        serie: { width: 80 },
        numeroInicial: { width: 120, openRecordLink: true },
        numeroFinal: { width: 130 },
        situacao: {
          width: 130,
          // The situation is drawn with the "nfe" wording whatever the record's modelo is.
          cellTemplate: (_cell, { data }) => situationHtml("nfe", (data as InutilizacaoJson).situacao),
        },
        dataHoraAutorizacao: { width: 170 },
        justificativa: { width: "*", minWidth: 180 },
      }),
      findFilters: [],
    });
    this.setRecord();
  }

  override getModel(): InutilizacaoJson {
    // A new record has no range of numbers yet; only the kind and the series are filled in.
    return { modelo: "nfe", serie: 1, justificativa: "" };
  }

  /** The record takes the authority's answer. */
  async envia(): Promise<void> {
    // The record is held here so that the second call reads the one that was sent, even if
    // this.record is replaced during the wait of up to a minute.
    const { record } = this;
    const { inutilizacao = {} } = await orAsItStands(
      () => this.call(calls.envia, { inutilizacao: record }, { timeout: 60_000 }),
      () => this.call(calls.get, { id: record.id }, { skipDedup: true }),
    );
    // A rejection is an answer too and goes into the record. Any other situation, or none at all,
    // throws and leaves the open record as it was.
    if (!["AUTORIZADA", "REJEITADA"].includes(inutilizacao.situacao ?? ""))
      throw errorRecord("O servidor não respondeu a tempo. Envie de novo para saber: nada é inutilizado duas vezes.");
    this.setRecord(inutilizacao);
  }

  async faltantes(): Promise<NumerosFaltantesJson[]> {
    // An answer without the list becomes an empty array.
    return (await this.call(calls.listNumerosFaltantes, {})).faltantes ?? [];
  }
}
