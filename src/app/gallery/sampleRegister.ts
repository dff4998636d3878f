/*
 * Answers the calls of a BaseService from an array in memory, so that lists and forms run without
 * a backend. Calls wait a moment, as a server would make them, and records go in and out as
 * copies: what a form edits reaches the array only through store. Addresses and contacts are
 * services of their own, chained to the person by parent and parentField.
 */
import { type AnyRecord, BaseService, type ListParams, type ServiceOptions } from "@/core/services/BaseService";

const firstNames = ["Ana", "Bruno", "Carla", "Davi", "Elisa", "Fábio", "Gilda", "Hugo", "Íris", "João"];
const lastNames = ["Almeida", "Barros", "Conceição", "Dias", "Esteves", "Faria", "Gonçalves"];
const wait = (time: number) => new Promise((resolve) => setTimeout(resolve, time));
const ANSWER_TIME = 60;
/**
 * Going through JSON is enough for the rows made here, which hold only text, numbers, booleans and
 * lists; a Date would come back as text.
 */
const copy = <T>(value: T): T => JSON.parse(JSON.stringify(value)) as T;

const extraFields = Array.from({ length: 50 }, (_, index) => `campo${index + 1}`);

/**
 * Depends on the index alone, so every start gives the same people. Index 1 gives id "2", "Bruno
 * Barros 2", Sorocaba, a limit of 7919 % 5000 = 2919, active, with one address; index 0 is
 * inactive and has none. Every fifth extra field, from campo1 on, stays empty.
 */
const person = (index: number): AnyRecord => ({
  id: String(index + 1),
  nome: `${firstNames[index % 10]} ${lastNames[index % 7]} ${index + 1}`,
  cidade: ["Recife", "Sorocaba", "Pelotas"][index % 3],
  limiteCredito: (index * 7919) % 5000,
  ativo: index % 4 !== 0,
  createdAt: new Date(2024, 0, 1 + (index % 300), 8).toISOString(),
  enderecos:
    index % 2
      ? [{ id: "1", rua: "Rua do Sol", contatos: [{ id: "1", nome: "Portaria", fone: "(81) 3333-0000" }] }]
      : [],
  ...Object.fromEntries(extraFields.map((name, at) => [name, at % 5 ? `${name} de ${index + 1}` : ""])),
});

/** A register without a server: ten thousand people, with addresses, and contacts in each address. */
export class SampleService extends BaseService {
  readonly extraFields = extraFields;
  private stored = Array.from({ length: 10_000 }, (_, index) => person(index));
  enderecos: BaseService;
  contatos: BaseService;

  constructor() {
    super();
    this.findGridColumns = [
      { name: "nome", caption: "Nome", width: "*" },
      { name: "cidade", caption: "Cidade", width: 140 },
      { name: "limiteCredito", caption: "Limite", type: "currency", width: 120 },
      { name: "ativo", caption: "Ativo", type: "boolean", width: 80 },
      { name: "createdAt", caption: "Criado em", type: "datetime", width: 150 },
    ];
    this.findFilters = [
      { name: "main", label: "Buscar", type: "textbox" },
      { name: "cidade", label: "Cidade", type: "textbox" },
      { name: "createdAtGte", label: "Criação (a partir)", type: "date", extraFilter: true },
      { name: "createdAtLte", label: "Criação (até)", type: "date", extraFilter: true },
    ];
    // Makes a child service with its own columns and a blank model, both derived from the same
    // pairs of name and caption.
    const rows = (options: ServiceOptions, columns: [string, string][]) =>
      Object.assign(new BaseService(options), {
        findGridColumns: columns.map(([name, caption]) => ({ name, caption })),
        getModel: () => Object.fromEntries(columns.map(([name]) => [name, ""])),
      });
    this.enderecos = rows({ parent: this, parentField: "enderecos" }, [["rua", "Rua"]]);
    this.contatos = rows({ parent: this.enderecos, parentField: "contatos" }, [
      ["nome", "Nome"],
      ["fone", "Telefone"],
    ]);
    // Fields such as getModel are assigned once super() has returned, so they are in place here
    // but were not yet while the base constructor ran.
    this.setRecord();
  }

  override getModel = (): AnyRecord => ({ nome: "", cidade: "", limiteCredito: 0, ativo: true, enderecos: [] });

  /**
   * Empty texts match every row. Without ids there is no limit to certain rows, but an empty list
   * of ids finds nothing.
   */
  override crudList = async ({ main = "", cidade = "", ids, orderBy, limit = 50, page = 1 }: ListParams = {}) => {
    await wait(ANSWER_TIME);
    const holds = (value: unknown, text: unknown) => String(value).toLowerCase().includes(String(text).toLowerCase());
    // filter gives a new array, so the sorting below leaves the stored order alone.
    const found = this.stored.filter(
      (row) => (!ids || ids.includes(row.id)) && holds(row.nome, main) && holds(row.cidade, cidade),
    );
    // Only the first sort column counts.
    const [order] = (orderBy ?? []) as { fieldName: string; direction: string }[];
    if (order) {
      const sign = order.direction === "DESC" ? -1 : 1;
      found.sort((a, b) => (a[order.fieldName] > b[order.fieldName] ? sign : -sign));
    }
    // Pages count from 1: page 2 with a limit of 50 takes the rows at 50 to 99.
    return copy(found.slice((page - 1) * limit, page * limit));
  };

  /**
   * The record is copied before the wait in store, so edits made meanwhile are not saved with it.
   */
  override crudCreate = async () => this.store({ ...copy(this.record), id: String(this.stored.length + 1) });
  override crudUpdate = async () => this.store(copy(this.record));
  /**
   * The default id is read at each call, from the record open at that time. An unknown id also
   * gives true.
   */
  override crudDelete = async (id = String(this.record.id)) => {
    await wait(ANSWER_TIME);
    this.stored = this.stored.filter((row) => row.id !== id);
    return true;
  };

  private async store(record: AnyRecord) {
    await wait(ANSWER_TIME);
    // Serves creating and updating alike: a row with the same id is replaced, and the saved record
    // moves to the front. The array is read after the wait, so that changes made meanwhile are
    // kept.
    this.stored = [record, ...this.stored.filter((row) => row.id !== record.id)];
    return { record: copy(record) };
  }
}
