/** The lists inside a note. Each row has calls of its own, which answer with the whole note as it then stands. */
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import type {
  NfeDuplicataJson,
  NfeJson,
  NfePagamentoJson,
  NfeVolumeJson,
  ReferenciaModelJson,
} from "#schema/nfe/nfe_pb.js";
import { fromCents } from "@/core/money/money";
import { type AnyRecord, BaseService, type CallOptions, type GridColumn } from "@/core/services/BaseService";
import { errorRecord, orAsItStands } from "@/core/services/errors";
import { changedMembers, cloneDeep } from "@/core/services/records";
import { initializeImpostos } from "./noteModel";
import { chargedFor } from "./shared/charged";
import type { NfeService } from "./shared/NfeService";

/** Two equal rows entered quickly are two rows, not one call that is shared. */
const EACH: CallOptions = { skipDedup: true };

interface Texts {
  add?: string;
  update?: string;
  remove?: string;
}

abstract class NoteList<Row extends AnyRecord> extends BaseService<Row> {
  readonly tipoDocumento: string;
  protected readonly note: NfeService;
  protected abstract readonly texts: Texts;

  constructor(note: NfeService, parentField: string) {
    super({ parent: note, parentField });
    this.note = note;
    this.tipoDocumento = note.tipoDocumento;
  }

  /** Idempotency key: saving a row again after a lost answer adds no second one. */
  protected get once(): CallOptions {
    return { ...EACH, once: this.creation };
  }

  protected get nfeId(): string {
    const { id } = this.note.record;
    if (!id) throw errorRecord("Salve a nota antes.");
    return id;
  }

  /** What was typed in an open row: a colleague may have changed other members of it. */
  protected get updateMask(): { paths: string[] } | undefined {
    const rows = this.note.record[this.parentField as keyof NfeJson] as Row[] | undefined;
    const read = rows?.find(({ id }) => id === this.record.id);
    return read && { paths: ["id", ...changedMembers(this.record, read)] };
  }

  /** Answers the changed note to the caller; after a deletion it is merged into the open note here. */
  protected async told(what: keyof Texts, work: Promise<{ nfe?: NfeJson }>): Promise<{ record: Row }> {
    try {
      const { nfe } = await work;
      if (what === "remove" && nfe) this.note.mergeRecord(nfe, this.parentField);
      return { record: nfe as unknown as Row };
    } catch (failure) {
      if (this.texts[what]) console.error(this.texts[what], failure);
      throw failure;
    }
  }
}

const money = (name: string, caption: string, width = 110): GridColumn => ({ name, caption, type: "currency", width });

export class NfeProdutoService extends NoteList<NfeProdutoJson> {
  protected readonly texts = { add: "Erro ao adicionar produto na NFe:" };
  /** Idempotency key: id of the line that is being added, which a retry after a lost answer keeps. */
  lineId?: string;
  override findGridColumns: GridColumn[] = [
    { name: "produtoNomeNfe", caption: "Produto NF", width: "*", minWidth: 200 },
    { name: "codigo", caption: "Código", width: 90 },
    { name: "codigoEan", caption: "GTIN", width: 120 },
    { name: "un", caption: "UN", width: 60 },
    { name: "cfop", caption: "CFOP", width: 62 },
    { name: "ncm", caption: "NCM", width: 92 },
    { name: "impostos.icms.cst", caption: "CST", width: 62 },
    { name: "impostos.icms.valor", caption: "V. ICMS", type: "currency", width: 100 },
    { name: "valorUnitario", caption: "Valor Unitário", type: "unit-price", width: 110 },
    { name: "quantidade", caption: "Quantidade", type: "number", decimals: 4, width: 90 },
    money("descontoRateado", "V. Desconto", 100),
    { ...money("total", "Total"), calculateCellValue: (item) => fromCents(chargedFor(item as NfeProdutoJson).charged) },
  ];

  constructor(note: NfeService) {
    super(note, "produtos");
  }

  override getModel(): NfeProdutoJson {
    return initializeImpostos({ quantidade: 1, un: "UN" });
  }

  override setModel(item: NfeProdutoJson): void {
    initializeImpostos(item);
  }

  override crudCreate() {
    const produto = { ...initializeImpostos(this.record), id: this.lineId };
    return this.told("add", this.call(this.note.methods.addProduto, { nfeId: this.nfeId, produto }, EACH));
  }

  /** Sends only what was typed: a colleague may have changed other members of the item. */
  override crudUpdate() {
    const { record } = this;
    const produto = initializeImpostos(record);
    const read = this.note.record.produtos?.find(({ id }) => id === record.id);
    const typed = read && changedMembers(produto, initializeImpostos(cloneDeep(read)));
    return this.told(
      "update",
      this.call(
        this.note.methods.updateProduto,
        { nfeId: this.nfeId, id: record.id, produto, updateMask: typed && { paths: ["id", ...typed] } },
        EACH,
      ),
    );
  }

  override async crudDelete(id = this.record.id) {
    await this.told("remove", this.call(this.note.methods.deleteProduto, { nfeId: this.nfeId, id }));
    return true as const;
  }
}

export class NfePagamentoService extends NoteList<NfePagamentoJson> {
  protected readonly texts = {};
  override findGridColumns: GridColumn[] = [
    { name: "formaPagamentoNome", caption: "Forma de pagamento", width: "*", minWidth: 160 },
    money("valor", "Valor", 130),
  ];

  constructor(note: NfeService) {
    super(note, "pagamentos");
  }

  override getModel(): NfePagamentoJson {
    return {};
  }

  /** Payments that have their ids already: sent again they are still the same, and after a lost answer the note tells whether it has them. */
  async addPagamentos(pagamentos: NfePagamentoJson[]): Promise<{ record: NfeJson }> {
    const {
      nfeId,
      note: { methods },
    } = this;
    const { nfe = {} } = await orAsItStands(
      () => this.call(methods.addPagamento, { nfeId, pagamentos }, EACH),
      () => this.call(methods.get, { id: nfeId }, EACH),
    );
    const isStored = pagamentos.every(({ id }) => nfe.pagamentos?.some((row) => row.id === id));
    if (!isStored)
      throw errorRecord("O servidor não respondeu a tempo, e o pagamento não foi gravado. Tente novamente.");
    return { record: nfe };
  }

  override crudCreate() {
    return this.told(
      "add",
      this.call(this.note.methods.addPagamento, { nfeId: this.nfeId, pagamentos: [this.record] }, this.once),
    );
  }

  override crudUpdate() {
    return this.told(
      "update",
      this.call(
        this.note.methods.updatePagamento,
        { nfeId: this.nfeId, id: this.record.id, pagamento: this.record, updateMask: this.updateMask },
        EACH,
      ),
    );
  }

  override async crudDelete(id = this.record.id) {
    await this.told("remove", this.call(this.note.methods.deletePagamento, { nfeId: this.nfeId, id }));
    return true as const;
  }
}

export class NfeReferenciaService extends NoteList<ReferenciaModelJson> {
  protected readonly texts = {
    add: "Erro ao adicionar referência na NF-e:",
    update: "Erro ao atualizar a referência da NF-e:",
    remove: "Erro ao remover referência da NF-e:",
  };
  override findGridColumns: GridColumn[] = [
    { name: "createdAt", caption: "Data/Hora de criação", type: "datetime", width: 160 },
    { name: "chave", caption: "Chave", width: "*", minWidth: 320 },
  ];

  constructor(note: NfeService) {
    super(note, "referencias");
  }

  override getModel(): ReferenciaModelJson {
    return {};
  }

  getMutationParams({ chave }: ReferenciaModelJson) {
    return { chave };
  }

  override crudCreate() {
    return this.told(
      "add",
      this.call(this.note.methods.addReferencia, { nfeId: this.nfeId, referencia: this.record }, this.once),
    );
  }

  override crudUpdate() {
    return this.told(
      "update",
      this.call(
        this.note.methods.updateReferencia,
        { nfeId: this.nfeId, id: this.record.id, referencia: this.record },
        EACH,
      ),
    );
  }

  override async crudDelete(id = this.record.id) {
    await this.told("remove", this.call(this.note.methods.deleteReferencia, { nfeId: this.nfeId, id }));
    return true as const;
  }
}

export class NfeDuplicataService extends NoteList<NfeDuplicataJson> {
  protected readonly texts = {
    add: "Erro ao adicionar duplicata na NF-e:",
    update: "Erro ao atualizar a duplicata da NF-e:",
    remove: "Erro ao remover duplicata da NF-e:",
  };
  override findGridColumns: GridColumn[] = [
    { name: "numero", caption: "Número", width: 120 },
    { name: "vencimento", caption: "Vencimento", type: "date", width: 140 },
    money("valor", "Valor", 140),
  ];

  constructor(note: NfeService) {
    super(note, "duplicatas");
  }

  override getModel(): NfeDuplicataJson {
    return {};
  }

  getMutationParams({ numero, valor, vencimento }: NfeDuplicataJson) {
    return { numero, valor, vencimento };
  }

  override crudCreate() {
    return this.told(
      "add",
      this.call(this.note.methods.addDuplicata, { nfeId: this.nfeId, duplicata: this.record }, this.once),
    );
  }

  override crudUpdate() {
    return this.told(
      "update",
      this.call(
        this.note.methods.updateDuplicata,
        { nfeId: this.nfeId, id: this.record.id, duplicata: this.record, updateMask: this.updateMask },
        EACH,
      ),
    );
  }

  override async crudDelete(id = this.record.id) {
    await this.told("remove", this.call(this.note.methods.deleteDuplicata, { nfeId: this.nfeId, id }));
    return true as const;
  }
}

export class NfeVolumeService extends NoteList<NfeVolumeJson> {
  protected readonly texts = {
    add: "Erro ao adicionar volume na NF-e:",
    update: "Erro ao atualizar o volume da NF-e:",
    remove: "Erro ao remover volume da NF-e:",
  };
  override findGridColumns: GridColumn[] = [
    { name: "quantidade", caption: "Quantidade", type: "number", decimals: 4, width: 100 },
    { name: "especie", caption: "Espécie", width: "*", minWidth: 120 },
    { name: "marca", caption: "Marca", width: 140 },
    { name: "numeracaoVolumes", caption: "Numeração", width: 120 },
    { name: "pesoLiquido", caption: "Peso Líquido (KG)", type: "number", width: 140 },
    { name: "pesoBruto", caption: "Peso Bruto (KG)", type: "number", width: 130 },
  ];

  constructor(note: NfeService) {
    super(note, "volumes");
  }

  override getModel(): NfeVolumeJson {
    return { geradoPeloPesoDaNota: false };
  }

  getMutationParams({ quantidade, especie, marca, numeracaoVolumes, pesoLiquido, pesoBruto }: NfeVolumeJson) {
    return { quantidade, especie, marca, numeracaoVolumes, pesoLiquido, pesoBruto };
  }

  override crudCreate() {
    return this.told(
      "add",
      this.call(this.note.methods.addVolume, { nfeId: this.nfeId, volume: this.record }, this.once),
    );
  }

  override crudUpdate() {
    return this.told(
      "update",
      this.call(
        this.note.methods.updateVolume,
        { nfeId: this.nfeId, id: this.record.id, volume: this.record, updateMask: this.updateMask },
        EACH,
      ),
    );
  }

  override async crudDelete(id = this.record.id) {
    await this.told("remove", this.call(this.note.methods.deleteVolume, { nfeId: this.nfeId, id }));
    return true as const;
  }
}
