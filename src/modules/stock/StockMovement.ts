/*
 * Handles stock entries and exits, one service class for both, with the direction fixed when it is
 * constructed. Names of states and directions live in the record and become numbers on the way to
 * the server. Product lines have calls of their own, made against a stored document, and the
 * answers are merged into the open record so that unsaved typing elsewhere survives. Finishing and
 * cancelling share one path, which reads the document again when the answer was lost and accepts
 * the step if it turns out to be done.
 */
import { StockMovementService as calls } from "#schema/stockmovement/stock_movement_calls.js";
import type { ItemJson, PessoaJson, StockMovementJson } from "#schema/stockmovement/stock_movement_pb.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import type { PersonJson } from "#schema/person/person_pb.js";
import { gridColumns } from "@/core/fields/columns";
import { keptBound, toDate } from "@/core/format/dates";
import { escapeHtml, statusBadgeHtml } from "@/core/format/html";
import { countText, quantityText } from "@/core/format/numbers";
import { dayOf, startOf, today } from "@/core/money/days";
import { addDays, daysBetween } from "@/core/money/dueDates";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import {
  type AnyRecord,
  BaseService,
  type FindFilter,
  type GridColumn,
  type ListParams,
} from "@/core/services/BaseService";
import { hasErrorCode, logged } from "@/core/services/errors";
import { newUuid } from "@/core/services/records";
import type { ItemModel } from "@/modules/orders/shared/PedidoService";
import { partyOf } from "@/modules/people/shared/party";
import { askingForGoods } from "./shared/sameGoods";
import { askingForCount } from "./shared/countedBefore";
import { movementFields } from "./shared/documentFields";

/** States by the numbers that the server takes. */
export const situacoes = { NAO_ESPECIFICADA: 0, PENDENTE: 1, FINALIZADA: 2, CANCELADA: 3 };
/**
 * INPUT is 0 and therefore falsy. Requests set it without a test for truth, or entries would lose
 * their type.
 */
const tipos = { INPUT: 0, OUTPUT: 1 };
type Direction = keyof typeof tipos;

/**
 * NAO_ESPECIFICADA has no entry, so a document in that state shows no badge.
 */
const badges = {
  PENDENTE: ["Pendente", "warning"],
  FINALIZADA: ["Finalizada", "success"],
  CANCELADA: ["Cancelada", "danger"],
} as const;
export const movementBadge = (situacao = ""): string => {
  // An unknown state yields an empty pair, hence an undefined text and an empty cell instead of an
  // error.
  const [text, kind] = badges[situacao as keyof typeof badges] ?? [];
  return text ? statusBadgeHtml(text, kind) : "";
};

/** The first product, and how many more there are. */
function productsHtml({ produtos = [] }: StockMovementJson): string {
  // The texts are joined plain and escaped where they enter the HTML, since product names are free
  // text. With three products the cell shows the first and "+2", and the tooltip has all three on
  // lines of their own; with none it is empty.
  const texts = produtos.map(({ quantidade, produtoNome = "" }) => `${quantityText(quantidade)} × ${produtoNome}`);
  if (texts.length < 2) return escapeHtml(texts[0] ?? "");
  return `<span title="${escapeHtml(texts.join("\n"))}">${escapeHtml(texts[0])} <small>+${texts.length - 1}</small></span>`;
}

/**
 * Both directions share the columns. The person is the supplier and the card's title for an entry,
 * but the recipient and an ordinary card line for an exit.
 */
const columns = (isExit: boolean): GridColumn[] =>
  gridColumns(movementFields, {
    situacao: { width: 114, cellTemplate: (_cell, { data }) => movementBadge(data.situacao) },
    numero: { width: 80, alignment: "right", onCard: true },
    createdAt: { format: "dd/MM/yyyy HH:mm", width: 142 },
    motivo: { width: 200 },
    "pessoa.nome": {
      caption: isExit ? "Destinatário" : "Fornecedor",
      width: "*",
      minWidth: 180,
      onCard: isExit || "title",
    },
    produtos: { width: 260, allowSorting: false, cellTemplate: (_cell, { data }) => productsHtml(data) },
    total: { width: 120 },
  });

const filters: FindFilter[] = [
  { name: "main", label: "Consulta por Nome", type: "textbox", width: 400 },
  {
    name: "situacao",
    label: "Situação",
    type: "combobox",
    default: "",
    options: [
      { text: "Todos", value: "" },
      { text: "Pendentes", value: "PENDENTE" },
      { text: "Finalizadas", value: "FINALIZADA" },
      { text: "Canceladas", value: "CANCELADA" },
    ],
  },
  { name: "createdAtGte", label: "Criado (A partir) ", type: "date" },
  { name: "createdAtLte", label: "Criado (Até) ", type: "date" },
];

/**
 * Built anew at each call, so two records do not share one person object. The keys are null and
 * not missing, which lets a new person blank out what he lacks.
 */
const emptyPerson = (): PessoaJson =>
  Object.fromEntries(
    [
      "id",
      "nome",
      "nome2",
      "cpfCnpj",
      "ie",
      "telefone",
      "email",
      "endCep",
      "endCidade",
      "endCidadeCod",
      "endNumero",
      "endEndereco",
      "endUf",
      "endBairro",
      "endComplemento",
    ].map((name) => [name, null]),
  );

/** The person as documents keep him. Nothing stays of whoever was chosen before. */
function counterpartOf(person: PersonJson): PessoaJson {
  // The city code is called differently in documents, so it is taken out under the old name and
  // put back under the new one. `nome2` stands after the spread and therefore wins over a value
  // from `party`.
  const { endCidadeCodigo: endCidadeCod, ...party } = partyOf(person);
  return { ...emptyPerson(), ...party, nome2: person.name2, endCidadeCod };
}

/**
 * Gives a bound in whole seconds, so 1,500 ms become 1 second. Without a date the result is falsy,
 * and the list request leaves that bound out.
 */
const seconds = (bound: unknown, side: "from" | "to") => {
  const date = toDate(keptBound(bound, side));
  return date && { seconds: Math.trunc(date.getTime() / 1000), nanos: 0 };
};

/** The products of a document; each has calls of its own, so that a colleague's lines stay. */
class StockMovementItemService extends BaseService<ItemJson> {
  private readonly movement: StockMovement;

  constructor(movement: StockMovement) {
    // The movement arrives as an argument because `this` cannot be used before `super`. It is kept
    // in its own type as well, for the calls below.
    super({ parent: movement, parentField: "produtos" });
    this.movement = movement;
  }

  override async crudUpdate() {
    // The empty movement id makes `updateProduto` fall back on the open document. That call merges
    // the answer too, so nothing more is done with it here.
    await this.movement.updateProduto("", this.record.id!, this.record);
    return { record: this.record };
  }

  override async crudDelete(itemId = this.record.id) {
    // The line goes once the server has answered: a failed call rejects before the merge, and the
    // product stays on the screen.
    const { stockMovement } = await this.call(calls.deleteProduto, { movementId: this.movement.record.id, itemId });
    this.movement.mergeRecord(stockMovement!, this.parentField);
    return true;
  }
}

/** Each of its pieces has a number of its own. Items of older documents tell by the numbers that they have. */
export const isNumbered = ({ hasSerialControl, serial }: ItemJson): boolean =>
  Boolean(hasSerialControl || serial?.serialNumbers?.length);

/** "1 número de série de Balança": pieces that would come in without their numbers. */
export const missingSerials = ({ produtos = [] }: StockMovementJson): string[] =>
  produtos.filter(isNumbered).flatMap(({ quantidade, serial, produtoNome }) => {
    // Three pieces with one number give 2. The quantity is rounded first, so 2.6 counts as 3
    // pieces. More numbers than pieces make it negative, and the item is then dropped, because
    // `flatMap` flattens the empty array away.
    const missing = Math.round(Number(quantidade ?? 0)) - (serial?.serialNumbers?.length ?? 0);
    return missing > 0 ? `${countText(missing, "número", "números")} de série de ${produtoNome}` : [];
  });

/** Entries or exits: goods that come from a supplier or leave to somebody, without a note and without a sale. */
export class StockMovement extends BaseCrudService<StockMovementJson> {
  readonly tipo: string;
  readonly movementType: Direction;
  readonly ownConditions: FilterConditionJson[];
  readonly produtosSchema: StockMovementItemService;

  constructor(tipo = "entrada") {
    // Exactly "saida" makes an exit; any other value makes an entry.
    const isExit = tipo === "saida";
    super({
      calls,
      entityKey: "stockMovement",
      filterModule: "stockmovement",
      fields: movementFields,
      findGridColumns: columns(isExit),
      findFilters: filters,
    });
    // `getModel` and the label read the direction, so these fields are set before the first record
    // is.
    this.tipo = tipo;
    this.movementType = isExit ? "OUTPUT" : "INPUT";
    this.ownConditions = [{ fieldName: "type", value: this.movementType }];
    this.produtosSchema = new StockMovementItemService(this);
    this.setRecord();
  }

  get label(): string {
    return this.movementType === "OUTPUT" ? "Saída" : "Entrada";
  }

  /**
   * The plain fields start as null, while the person and both lists are fresh objects that can be
   * filled at once. The type comes from the service, so a new document has its direction from the
   * start.
   */
  override getModel(): StockMovementJson {
    const empty = [
      "id",
      "numero",
      "total",
      "motivo",
      "obs",
      "planoContaId",
      "planoContaNome",
      "batchId",
      "dataHoraMovimento",
      "motivoCancelamento",
      "dataHoraCancelamento",
      "cancelamentoUsuarioId",
      "cancelamentoUsuarioNome",
      "createdAt",
      "updatedAt",
      "userId",
      "userName",
    ];
    return {
      ...Object.fromEntries(empty.map((name) => [name, null])),
      situacao: "NAO_ESPECIFICADA",
      type: this.movementType,
      pessoa: emptyPerson(),
      produtos: [],
      parcelas: [],
    };
  }

  /** A copy is paid as many days after its own day as the first one. */
  override cloneRecord(): void {
    // Measured before the record is cloned, as it needs the creation day of the first document.
    // Created on 1 March and copied on 11 March, the shift is 10 days, so an instalment due on 31
    // March falls on 10 April. Without a creation date it counts from today and the shift is 0.
    const later = daysBetween(dayOf(this.record.createdAt ?? new Date()), today());
    super.cloneRecord();
    // Built from three named fields, so links such as `contaPagarId` stay with the first document.
    // An instalment without a due date gets none.
    this.record.parcelas = this.record.parcelas?.map(({ numero, vencimento, valor }) => ({
      numero,
      valor,
      ...(vencimento && { vencimento: startOf(addDays(dayOf(vencimento), later)) }),
    }));
  }

  /**
   * Fills gaps in place. Protobuf's JSON form may omit fields that hold their default, and INPUT
   * has the number 0, so a missing type is read as an entry.
   */
  override setModel(movement: StockMovementJson): void {
    movement.pessoa ??= emptyPerson();
    movement.produtos ??= [];
    movement.parcelas ??= [];
    movement.type ??= "INPUT";
  }

  /**
   * Replaces the names by the server's numbers in a copy, so the record keeps the names that the
   * badge reads. The direction is taken from the service and not from the record.
   */
  override prepareRecord(movement: StockMovementJson): AnyRecord {
    return {
      ...movement,
      type: tipos[this.movementType],
      situacao: situacoes[movement.situacao ?? "NAO_ESPECIFICADA"],
    };
  }

  override buildListRequest({ situacao, createdAtGte, createdAtLte, ids, ...given }: ListParams): AnyRecord {
    // Copies the listed names alone, so an unknown parameter is dropped, and so is an empty or
    // zero value. `situacao: "PENDENTE"` on an entry service gives `types: [0]` and `situacao: 1`
    // beside the filter.
    const filter: AnyRecord = {};
    for (const name of ["main", "conditions", "orConditions", "orderBy", "limit", "page"] as const)
      if (given[name]) filter[name] = given[name];
    const [from, to] = [seconds(createdAtGte, "from"), seconds(createdAtLte, "to")];
    return {
      filter,
      types: [tipos[this.movementType]],
      ...(situacao ? { situacao: situacoes[situacao as keyof typeof situacoes] } : {}),
      ...(from && { createdAtGte: from }),
      ...(to && { createdAtLte: to }),
      ...(ids && { ids }),
    };
  }

  override crudList(params: ListParams = {}): Promise<StockMovementJson[]> {
    return logged("Erro ao listar movimentos:", super.crudList(params));
  }

  async setPessoa(person: PersonJson | null): Promise<void> {
    // Kept for the way back: the new person is put on the record before saving, since `save` takes
    // no argument and works from there.
    const before = this.record.pessoa;
    this.record.pessoa = person ? counterpartOf(person) : emptyPerson();
    try {
      await this.save();
    } catch (failure) {
      // The old person returns when saving fails, so the screen does not show one that was not
      // stored. The error goes on to the caller.
      this.record.pessoa = before;
      throw failure;
    }
  }

  /** An item always goes to a stored document. */
  async addProduto(product: ItemModel): Promise<{ record: StockMovementJson }> {
    // Saving comes first because the call needs the document's id. If it fails, the product is not
    // sent.
    if (!this.record.id) await this.save();
    const { id, nome, quantidade, valorUnitario, un, variationProductId, serial, batch, lineId } = product;
    // A `lineId` that the caller brings is kept as the item's id; otherwise a new one is made.
    // Serial numbers and batch are left out altogether when absent, not sent as empty.
    const item = {
      id: lineId ?? newUuid(),
      produtoId: id,
      produtoNome: nome,
      quantidade,
      valorUnitario,
      un,
      variationProductId: variationProductId ?? "",
      ...(serial ? { serial } : {}),
      ...(batch ? { batch } : {}),
    } as ItemJson;
    // Two equal items entered quickly are two.
    const { stockMovement } = await logged(
      "Erro ao adicionar produto:",
      this.call(calls.addProduto, { movementId: this.record.id, item }, { skipDedup: true }),
    );
    return this.take(stockMovement!);
  }

  /**
   * An empty `movementId` means the open document. A missing `obs` is sent as an empty text, while
   * a missing serial or batch is left out of the request.
   */
  async updateProduto(
    movementId: string,
    itemId: string,
    { quantidade, valorUnitario, obs, serial, batch }: ItemJson,
  ): Promise<{ record: StockMovementJson }> {
    const item = { quantidade, valorUnitario, obs: obs ?? "", ...(serial && { serial }), ...(batch && { batch }) };
    const request = { movementId: movementId || this.record.id, itemId, item };
    const { stockMovement } = await logged(
      "Erro ao atualizar produto:",
      this.call(calls.updateProduto, request, { skipDedup: true }),
    );
    return this.take(stockMovement!);
  }

  /**
   * Resolves once the goods have moved and the payables stand. Asked again, it answers the same document. One that says something else than
   * the user has `seen` is refused.
   */
  async finalizaMovimento(id: string, seen?: StockMovementJson): Promise<{ record: StockMovementJson }> {
    const { updatedAt, fields, pessoa, parcelas, produtos } = seen ?? {};
    // Narrows `seen` to the five fields that are compared. Without `seen` the whole value is
    // undefined, not an object of undefined fields.
    const shown = seen && { updatedAt, fields, pessoa, parcelas, produtos };
    // The call sits inside both callbacks, so each time it runs the request is built anew with
    // what `same` and `counted` then hold.
    const work = askingForGoods((same) =>
      askingForCount((counted) => this.call(calls.finaliza, { movementId: id, shown, ...same, ...counted })),
    );
    return this.brought(id, "FINALIZADA", work);
  }

  async cancelaMovimento(id: string, motivo: string): Promise<{ record: StockMovementJson }> {
    return this.brought(id, "CANCELADA", this.call(calls.cancela, { movementId: id, motivo }));
  }

  /**
   * Awaits a step that is already under way and merges its answer. Without an answer it reads the
   * document again and returns it if it has reached `situacao`. A failed read is swallowed on
   * purpose, so the caller sees the first error and not the second.
   */
  private async brought(
    id: string,
    situacao: string,
    work: Promise<{ stockMovement?: StockMovementJson }>,
  ): Promise<{ record: StockMovementJson }> {
    try {
      return this.take((await work).stockMovement!);
    } catch (failure) {
      // The answer was lost: the step may be done all the same.
      const now = hasErrorCode(failure, "NO_RESPONSE") && (await this.atualiza().catch(() => undefined))?.record;
      // The read concerns whichever document is open now, which may no longer be the one that was
      // asked about, so its id is compared as well as its state.
      if (now && now.id === id && now.situacao === situacao) return { record: now };
      throw failure;
    }
  }

  /** Brings the open document up to date. */
  async atualiza(): Promise<{ record: StockMovementJson }> {
    // Asks by the id of the open record, so it needs a stored document. The read is kept from
    // being joined with an equal request, whose answer could be from before the change.
    return this.take((await this.call(calls.get, { id: this.record.id }, { skipDedup: true })).stockMovement!);
  }

  /** What was typed meanwhile and not saved stays; the products are always as the server has them. */
  private take(movement: StockMovementJson): { record: StockMovementJson } {
    // An answer for another document than the open one is not merged, as its lines would land in
    // the wrong record. The open record is returned in both cases.
    if (movement.id === this.record.id) this.mergeRecord(movement, "produtos");
    return { record: this.record };
  }
}
