/**
 * Lets areas take part in sales documents: `joinSales("rentals", { of: ["TIPO_RENT_CAR"], check, complete, changed, paid, copy, clone });` When a
 * document is stored, all `check` steps run first, then all `complete`, and after storing those that follow it. All run in its transaction, so a
 * refusal undoes everything. They run in the order of their names; a part that needs the steps of another names it in `after`.
 */
import type { PedidoPagamentoJson, PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { Context } from "../../../core/context.ts";
import type { JoinedLines } from "./ownLines.ts";

type Change<Result> = (context: Context, order: PedidoJson, before: PedidoJson | undefined) => Result;

interface SalesSteps {
  // --- Creating a document

  /** Adds lines that follow from other data of a new document, before prices are set. */
  make: (context: Context, sent: PedidoJson) => PedidoJson;
  /** Completes a line with data that the register lacks, such as those of a fuel pump. */
  line: (context: Context, line: PedidoProdutoJson, order: PedidoJson) => PedidoProdutoJson;
  /** Removes members that belong to the original only, such as worked hours, from a copy. */
  copy: (context: Context, order: PedidoJson) => PedidoJson;
  /** Makes the copy, for types whose copies differ, such as the next cycle of a contract. */
  clone: (context: Context, order: PedidoJson, useCurrentPrices: boolean) => PedidoJson;

  // --- Changing a document

  /** Whether lines and amounts of the document are locked. */
  locks: (context: Context, order: PedidoJson) => boolean;
  /** Applies discount rules; `order` has only its own discounts. */
  discount: Change<PedidoJson>;
  /** Whether another unit must get a line of its own, because it has another price by now. */
  apart: (context: Context, order: PedidoJson, line: PedidoProdutoJson) => boolean;
  /** Limits what a page may change in a contract, depending on the state of its cycle. */
  terms: (next: PedidoJson, stored: PedidoJson) => PedidoJson["contract"];
  /** Limits what a page may change in a rental. */
  rental: (next: PedidoJson["rentCar"], stored: PedidoJson) => PedidoJson["rentCar"];

  // --- Storing a document

  /** Sets costs besides the lines, before the total is calculated. */
  amounts: Change<PedidoJson>;
  /** Refuses the document as it would be stored. */
  check: Change<void>;
  /** Adds what follows from the whole document, such as the need for a release. */
  complete: Change<PedidoJson>;
  /** Runs after each change was stored. */
  stored: Change<void>;
  /** Runs before goods are moved; the returned function runs afterwards. */
  goods: (context: Context, order: PedidoJson, before: PedidoJson) => (() => void) | undefined;
  /** A payment became effective or was cancelled; its `situacao` is "EFETIVADO" or "CANCELADO", and was `was` if it is not a new one. */
  paid: (context: Context, order: PedidoJson, payment: PedidoPagamentoJson, was?: string) => void;
  /** Its fiscal notes have changed what the customer owes for it. */
  noted: (context: Context, order: PedidoJson) => void;
  /** The document was created, in which case `before` is missing, or its situation has changed. */
  changed: Change<void>;

  /** The laboratory's paper is about to be printed; an error prevents it. */
  prescribed: (context: Context, order: PedidoJson) => void;

  // --- Ending a document

  /** Documents were merged. `sources` are as they were before; `lines` maps the ids of their lines to the new ones. */
  merged: (context: Context, sources: readonly PedidoJson[], merged: PedidoJson, lines: JoinedLines) => void;
  /** A merged document is about to end, and its parts go on: they get back what `merged` had taken from them. */
  separated: (context: Context, merged: PedidoJson, parts: readonly PedidoJson[]) => void;
  /**
   * Simulates cancelling the document's notes, without the authority; the caller rolls it back. Answers the other documents that would lose a
   * note.
   */
  rehearse: (context: Context, order: PedidoJson, reason: string) => PedidoJson[];
  /** Runs before a document is cancelled; an error prevents it. */
  cancel: (context: Context, order: PedidoJson, reason: string) => PedidoJson;
  /** Runs before a document is deleted, and ends what others could still do with it, such as paying. */
  remove: (context: Context, order: PedidoJson) => void;
}

export interface SalesPart extends Partial<SalesSteps> {
  /** Types of documents to which the steps apply; missing: all. */
  of?: readonly string[];
  /** Parts whose steps must run before these. */
  after?: readonly string[];
}

const parts = new Map<string, SalesPart>();
let inOrder: SalesPart[] | undefined;
/** The steps by name and type, since each change of a sale asks for all of them. */
const known = new Map<string, unknown>();

export function joinSales(name: string, part: SalesPart): void {
  if (parts.has(name)) throw new Error(`"${name}" takes part in sales twice.`);
  parts.set(name, part);
  inOrder = undefined;
  known.clear();
}

/** Sorts the parts by `after`. Missing areas, as in tests, are ignored. */
export function sortParts(given: ReadonlyMap<string, SalesPart>): SalesPart[] {
  const sorted = new Set<SalesPart>();
  const place = (name: string, way: readonly string[]): void => {
    const part = given.get(name);
    if (!part || sorted.has(part)) return;
    if (way.includes(name)) throw new Error(`Sales go in a circle: ${[...way, name].join(", ")}.`);
    for (const other of part.after ?? []) place(other, [...way, name]);
    sorted.add(part);
  };
  for (const name of [...given.keys()].toSorted()) place(name, []);
  return [...sorted];
}

/** One step of all parts that apply to the document's type, in their order. */
export function stepsOf<Name extends keyof SalesSteps>(name: Name, { tipo = "ped" }: PedidoJson): SalesSteps[Name][] {
  const key = `${name} ${tipo}`;
  let steps = known.get(key) as SalesSteps[Name][] | undefined;
  if (!steps) {
    inOrder ??= sortParts(parts);
    steps = inOrder.flatMap((part) => {
      const step = part[name] as SalesSteps[Name] | undefined;
      return step && (!part.of || part.of.includes(tipo)) ? [step] : [];
    });
    known.set(key, steps);
  }
  return steps;
}
