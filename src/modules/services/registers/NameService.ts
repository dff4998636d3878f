/*
 * Supplies what registers of plain names share: one grid column, one text filter, failure texts
 * built from `word`, and an empty record. A subclass passes its calls, entity key and word to the
 * constructor.
 */
import type { CrudServiceOptions } from "@/core/services/BaseCrudService";
import { CatalogService } from "@/core/services/CatalogService";

/** A register that holds names alone. `word` is what the console calls its records. */
export class NameService<RecordType extends { nome?: string }> extends CatalogService<RecordType> {
  constructor(calls: CrudServiceOptions["calls"], entityKey: string, word: string) {
    super({
      calls,
      entityKey,
      findGridColumns: [{ name: "nome", caption: "Nome" }],
      findFilters: [{ label: "Consulta por nome", name: "main", width: "400px", type: "textbox" }],
      failureTexts: {
        create: `Erro ao criar ${word}:`,
        update: `Erro ao atualizar ${word}:`,
        delete: `Erro ao excluir ${word}:`,
      },
    });
  }

  override getModel(): RecordType {
    // The cast is needed because the record type knows empty members as missing, not as null.
    return { id: null, createdAt: null, updatedAt: null, nome: null } as unknown as RecordType;
  }
}
