/*
 * Lists, reads and carries out corrections of stock movements, and describes how they look in a
 * grid. The main service holds the correction, and a child service bound to its `alteracoes` holds
 * the movements that it changes. Reading a single correction goes through the `get` call, whether
 * by `crudGet` or by a list of one id, but `crudGet` alone makes the answer the current record.
 * `efetivar` reports the outcome and does not set the record itself, so whoever needs the new
 * state has to read the correction again.
 */
import { CorrecaoMovimentoService as calls } from "#schema/correcaomovimento/correcao_movimento_calls.js";
import type { AlteracaoJson, CorrecaoMovimentoJson } from "#schema/correcaomovimento/correcao_movimento_pb.js";
import { gridColumns } from "@/core/fields/columns";
import { statusBadgeHtml } from "@/core/format/html";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { BaseService, type GridColumn } from "@/core/services/BaseService";
import { movementWord } from "./movementWords";
import { correctionFields } from "./shared/documentFields";

/**
 * Anything but this one value counts as not carried out, so a missing or unknown `situacao` gets
 * the "Pendente" badge too.
 */
export const isEffected = ({ situacao }: CorrecaoMovimentoJson): boolean => situacao === "SITUACAO_EFETIVADA";
export const correctionBadge = (correction: CorrecaoMovimentoJson): string =>
  isEffected(correction) ? statusBadgeHtml("Efetivada", "success") : statusBadgeHtml("Pendente", "warning");

/** The movements that a correction changes. Of a line, only the quantity is written. */
class AlteracaoService extends BaseService<AlteracaoJson> {
  /**
   * `origem` and `tipo` hold codes in the record; `movementWord` turns them into words for the
   * cell while the record keeps the code.
   */
  override findGridColumns: GridColumn[] = [
    { name: "referencia", caption: "Referência", width: "*", minWidth: 180 },
    { name: "origem", caption: "Origem", width: 130, calculateCellValue: ({ origem }) => movementWord(origem) },
    { name: "origemNumero", caption: "Número", width: 100 },
    { name: "createdAt", caption: "Data", type: "datetime", format: "dd/MM/yyyy HH:mm", width: 142 },
    { name: "tipo", caption: "Tipo", width: 100, calculateCellValue: ({ tipo }) => movementWord(tipo) },
    { name: "quantidade", caption: "Quantidade", type: "number", width: 120 },
  ];

  override getModel(): AlteracaoJson {
    return {
      id: "",
      createdAt: "",
      quantidade: 0,
      referencia: "",
      tipo: "",
      origem: "",
      origemId: "",
      origemNumero: "",
      pessoaId: "",
      pessoaNome: "",
    };
  }

  /**
   * The field is picked by name, so one that is added to the model stays out of the request until
   * it is named here as well.
   */
  getMutationParams({ quantidade }: AlteracaoJson): AlteracaoJson {
    return { quantidade };
  }
}

/** Movements that were posted on the wrong product or in the wrong location. */
export class CorrecaoMovimentoService extends BaseCrudService<CorrecaoMovimentoJson> {
  readonly alteracoesSchema: AlteracaoService;

  constructor() {
    super({
      calls,
      entityKey: "correcaoMovimento",
      filterModule: "correcaomovimento",
      fields: correctionFields,
      findGridColumns: gridColumns(correctionFields, {
        situacao: { width: 114, cellTemplate: (_cell, { data }) => correctionBadge(data) },
        createdAt: { format: "dd/MM/yyyy HH:mm", width: 142 },
        produtoOrigemNome: { width: "*", minWidth: 200 },
        produtoDestinoNome: { width: "*", minWidth: 200 },
        motivo: { width: 220 },
        usuarioNome: { width: 140 },
      }),
      findFilters: [{ name: "main", label: "Consulta por produto ou motivo", type: "textbox" }],
    });
    // The child takes `this` as its parent, which exists once `super` has returned. It is created
    // before `setRecord`, so that it stands when the first record is set.
    this.alteracoesSchema = new AlteracaoService({ parent: this, parentField: "alteracoes" });
    this.setRecord();
  }

  /**
   * A new correction starts as pending, with both lists present, so that code which reads them
   * need not test for undefined.
   */
  override getModel(): CorrecaoMovimentoJson {
    return {
      id: "",
      motivo: "",
      situacao: "SITUACAO_PENDENTE",
      obs: "",
      estoqueOrigemId: "",
      estoqueDestinoId: "",
      produtoOrigemId: "",
      produtoOrigemNome: "",
      produtoOrigemQuantidadeInicial: 0,
      produtoOrigemQuantidadeFinal: 0,
      produtoDestinoId: "",
      produtoDestinoNome: "",
      produtoDestinoQuantidadeInicial: 0,
      produtoDestinoQuantidadeFinal: 0,
      tipoMovimento: [],
      alteracoes: [],
    };
  }

  /**
   * Completes the given object in place and returns nothing. A list that is null or undefined
   * becomes empty; one that is there stays the same array.
   */
  override setModel(correction: CorrecaoMovimentoJson): void {
    correction.tipoMovimento ??= [];
    correction.alteracoes ??= [];
  }

  /** Lists come without the movements, so one correction is read on its own, and becomes the current record. */
  override async crudGet(id: string): Promise<CorrecaoMovimentoJson | undefined> {
    const { correcaoMovimento } = await this.call(calls.get, { id }, { skipDedup: true });
    // An answer without a correction leaves the current record as it was, and the caller gets
    // undefined.
    if (correcaoMovimento) this.setRecord(correcaoMovimento);
    return correcaoMovimento;
  }

  override async crudListByIds(ids: string[]): Promise<CorrecaoMovimentoJson[]> {
    // No ids or several go to the base class. One id is read in full and leaves the current record
    // alone; if nothing is found, the result is an empty list and not a list holding undefined.
    if (ids.length !== 1) return super.crudListByIds(ids);
    const { correcaoMovimento } = await this.call(calls.get, { id: ids[0] }, { skipDedup: true });
    return correcaoMovimento ? [correcaoMovimento] : [];
  }

  async efetivar(id: string): Promise<{ success: boolean; message: string }> {
    const { status, message = "" } = await this.call(calls.efetivar, { id });
    // Any status other than "OK", a missing one included, counts as no success, and a missing
    // message becomes an empty text. A call that fails outright still rejects, so callers have to
    // handle both ways.
    return { success: status === "OK", message };
  }
}
