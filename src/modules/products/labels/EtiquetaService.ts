/*
 * Carries label models between the screens and the server, and asks the server for the page to
 * print. Listing, reading and saving go through orSay, which turns a failed call into an error
 * with a readable message; imprimeEtiquetaHtml calls directly, so its failures arrive unchanged.
 * What get and create bring back passes through take and becomes the current record, while lists
 * and setDisponivel only return their answer. cloneRecord prepares an unsaved record that a later
 * create sends.
 */
import { EtiquetaService as calls } from "#schema/etiqueta/etiqueta_calls.js";
import type { EtiquetaJson } from "#schema/etiqueta/etiqueta_pb.js";
import { statusBadgeHtml } from "@/core/format/html";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import type { AnyRecord, ListParams } from "@/core/services/BaseService";
import { cloneDeep } from "@/core/services/records";

/**
 * The keys that getModel sets to null. The satisfies clause rejects a name that EtiquetaJson
 * lacks, but a member newly added to the schema has to be added here by hand.
 */
const members = [
  "id",
  "createdAt",
  "updatedAt",
  "registroPadrao",
  "disponivel",
  "nome",
  "descricao",
  "modulo",
  "tipoImpressora",
  "fotoPreview",
  "template",
  "dadosTeste",
  "colunas",
] as const satisfies (keyof EtiquetaJson)[];

/**
 * Limit for the name of a copy, prefix included: "CÓPIA DE " takes 9 characters, so 111 of the old
 * name remain.
 */
const MOST_LETTERS = 120;
/**
 * Only "comum" is told apart; a missing or unknown kind counts as a label printer.
 */
export const printerCaption = (kind?: string): string =>
  kind === "comum" ? "Impressora comum" : "Impressora de etiquetas";

/** The server's words, else the failure's own, else ours. */
function worded(failure: unknown, text: string): Error {
  // A failure of null or undefined is read as an empty object, so the fallback text still applies.
  const { body, message } = (failure ?? {}) as { body?: { message?: string }; message?: string };
  // The failure's own properties are copied so that callers can still read its body. The message
  // comes last, as a copied one would otherwise replace the wording chosen here.
  return Object.assign(new Error(body?.message || message || text, { cause: failure }), {
    ...(failure as object),
    message: body?.message || message || text,
  });
}

async function orSay<T>(text: string, work: Promise<T>): Promise<T> {
  try {
    // The await has to stay inside the try: returning the bare promise would let its rejection
    // pass the catch.
    return await work;
  } catch (failure) {
    throw worded(failure, text);
  }
}

/** Label models, and the pages that they make. */
export class EtiquetaService extends BaseCrudService<EtiquetaJson> {
  override updatesWholeRecord = true;

  constructor() {
    super({
      calls,
      entityKey: "etiqueta",
      filterModule: "etiqueta",
      findGridColumns: [
        { name: "nome", caption: "Nome", width: "*", minWidth: 220 },
        { name: "descricao", caption: "Descrição", width: 260 },
        {
          name: "tipoImpressora",
          caption: "Impressora",
          width: 180,
          calculateCellValue: ({ tipoImpressora }) => printerCaption(tipoImpressora),
        },
        {
          name: "disponivel",
          caption: "Disponível",
          width: 120,
          cellTemplate: (_cell, { data }) =>
            data.disponivel ? statusBadgeHtml("Disponível", "success") : statusBadgeHtml("Guardado"),
        },
        { name: "registroPadrao", caption: "Do sistema", type: "boolean", width: 110 },
      ],
      findFilters: [{ name: "main", label: "Buscar modelo de etiqueta", type: "textbox" }],
    });
    this.setRecord();
  }

  /**
   * Builds a new object on each call, with null under each listed key.
   */
  override getModel(): EtiquetaJson {
    return Object.fromEntries(members.map((member) => [member, null])) as EtiquetaJson;
  }

  /** A copy of the current model, not yet stored. */
  override cloneRecord(): void {
    // Copied before newRecord starts another record, and deeply, so that edits to nested values of
    // the copy do not reach the source.
    const copy: AnyRecord = cloneDeep(this.record);
    this.newRecord();
    const nome = copy.nome ? `CÓPIA DE ${copy.nome}`.slice(0, MOST_LETTERS) : copy.nome;
    // Without id and dates the copy counts as a new record, and it is no system model even if its
    // source was one.
    this.record = {
      ...copy,
      nome,
      id: null,
      createdAt: null,
      updatedAt: null,
      registroPadrao: false,
      fields: undefined,
    } as unknown as EtiquetaJson;
  }

  /**
   * Shared by the three list methods. modulo and ids are taken out of the parameters because the
   * request carries them beside the filter; whatever is not named here stays in the filter.
   */
  private async list_(
    text: string,
    { main = "", conditions = [], orConditions = [], limit, page, modulo, ids, ...more }: ListParams,
  ) {
    // A limit or page of 0 is left out like a missing one, and the condition lists are copied so
    // that the caller's arrays are not shared.
    const filter = {
      ...more,
      main,
      conditions: [...conditions],
      orConditions: [...orConditions],
      ...(limit && { limit }),
      ...(page && { page }),
    };
    // Object.values accepts ids as an array or as an object with ids for values. An empty array is
    // still sent.
    const request = { filter, ...(modulo ? { modulo: String(modulo) } : {}), ...(ids && { ids: Object.values(ids) }) };
    return (await orSay(text, this.call(calls.list, request))).etiquetaList ?? [];
  }

  override crudList(params: ListParams = {}): Promise<EtiquetaJson[]> {
    return this.list_("Falha ao listar etiquetas", params);
  }

  override crudListByIds(ids: string[]): Promise<EtiquetaJson[]> {
    return this.list_("Falha ao listar por IDs", { ids });
  }

  getEtiquetasPorModulo(modulo: string): Promise<EtiquetaJson[]> {
    return this.list_("Falha ao buscar etiquetas por módulo", { modulo });
  }

  /**
   * Returns the record as setRecord leaves it, not the raw answer.
   */
  private take(etiqueta?: EtiquetaJson): { record: EtiquetaJson } {
    this.setRecord(etiqueta);
    return { record: this.record };
  }

  /**
   * The real result is { record }; never is assignable to any type, so the cast fits whatever the
   * base method promises.
   */
  override async crudGet(id: string): Promise<never> {
    return this.take((await orSay("Falha ao buscar etiqueta", this.call(calls.get, { id }))).etiqueta) as never;
  }

  override async crudCreate() {
    return this.take(
      (await orSay("Falha ao criar etiqueta", this.call(calls.create, { etiqueta: this.record }))).etiqueta,
    );
  }

  /**
   * The base class does the update; only the wording of a failure is added.
   */
  override crudUpdate() {
    return orSay("Falha ao atualizar etiqueta", super.crudUpdate());
  }

  /** Offers the model when labels are printed, or puts it away; the current record stays as it is. */
  async setDisponivel(record: EtiquetaJson, disponivel: boolean): Promise<EtiquetaJson | undefined> {
    // The flag is set on a shallow copy, so the caller's record keeps its old value until it takes
    // over the answer.
    const request = { id: record.id, etiqueta: { ...record, disponivel } };
    return (await orSay("Falha ao alterar disponibilidade", this.call(calls.update, request))).etiqueta;
  }

  /**
   * Without an argument the current record is deleted. The result is true only if the server
   * answers with the same id.
   */
  override async crudDelete(id = this.record.id): Promise<boolean> {
    return (await orSay("Falha ao excluir etiqueta", this.call(calls.delete, { id }))).id === id;
  }

  /** The page with the rows in it; barcodes are still to be drawn. */
  async imprimeEtiquetaHtml(modelo: string, rows: AnyRecord[], template = "", colunas = 0): Promise<string> {
    return (await this.call(calls.gera, { modelo, data: rows as never, template, colunas })).html ?? "";
  }
}
