/**
 * The one door through which areas take part in sales documents:
 *
 *   joinSales("rentals", { of: ["TIPO_RENT_CAR"], check, complete, changed, paid, copy, clone });
 *
 * Whenever a document is stored, all checks run first, then all who complete it, and last, once it is stored, those who
 * only follow. All of them run within its transaction: what one refuses has not happened. They run in the order of their
 * names; whose steps need those of another one names it in `after`.
 */
import type { PedidoPagamentoJson, PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { Context } from "../../../core/context.ts";
import type { JoinedLines } from "./ownLines.ts";

type Change<Result> = (context: Context, order: PedidoJson, before: PedidoJson | undefined) => Result;

interface SalesSteps {
  // --- Making one

  /** Adds the lines that follow from what a new document says, before they are priced. */
  make: (context: Context, sent: PedidoJson) => PedidoJson;
  /** Knows more of a line than the register does, such as what a pump has measured. */
  line: (context: Context, line: PedidoProdutoJson, order: PedidoJson) => PedidoProdutoJson;
  /** Takes out what belongs to one document alone, such as the hours that were worked for it, before it is copied. */
  copy: (context: Context, order: PedidoJson) => PedidoJson;
  /** Makes what a copy of such a document is, where it is something else, such as the next cycle of a contract. */
  clone: (context: Context, order: PedidoJson, useCurrentPrices: boolean) => PedidoJson;

  // --- Changing it

  /** The document's lines and amounts stay as they are. */
  locks: (context: Context, order: PedidoJson) => boolean;
  /** Takes off what discount rules give; `order` has its own discounts alone. */
  discount: Change<PedidoJson>;
  /** One more of the line's item costs something else by now, so it does not go into the same line. */
  apart: (context: Context, order: PedidoJson, line: PedidoProdutoJson) => boolean;
  /** What a page may say about a contract, which depends on where its cycle stands. */
  terms: (next: PedidoJson, stored: PedidoJson) => PedidoJson["contract"];
  /** What a page may say about a rental. */
  rental: (next: PedidoJson["rentCar"], stored: PedidoJson) => PedidoJson["rentCar"];

  // --- Storing it

  /** Says what the document costs beside its lines, before it is added up. */
  amounts: Change<PedidoJson>;
  /** Refuses the document as it would be stored. */
  check: Change<void>;
  /** Adds what follows from the whole document, such as the need for a release. */
  complete: Change<PedidoJson>;
  /** Follows each change. */
  stored: Change<void>;
  /** Looks at a change while the goods are where they were before; answers with what is to be done once they have moved. */
  goods: (context: Context, order: PedidoJson, before: PedidoJson) => (() => void) | undefined;
  /** `payment` became effective or stopped being so; its `situacao` says what to post: "EFETIVADO" or "CANCELADO". */
  paid: (context: Context, order: PedidoJson, payment: PedidoPagamentoJson) => void;
  /** The document changed its situation, or was made (then there is nothing before). */
  changed: Change<void>;

  // --- Ending it

  /** Goes along when documents become one. `sources` are as they were; `lines` tells under which ids their goods go on. */
  merged: (context: Context, sources: readonly PedidoJson[], merged: PedidoJson, lines: JoinedLines) => void;
  /**
   * Does here what comes of cancelling the document's notes, without asking who issued them: it is taken back at once.
   * Answers with the other documents that would lose a note by it.
   */
  rehearse: (context: Context, order: PedidoJson, reason: string) => PedidoJson[];
  /** Runs before a document is cancelled; what it throws stops everything. */
  cancel: (context: Context, order: PedidoJson, reason: string) => PedidoJson;
  /** Runs before a document is deleted: ends what others could still do with it, such as paying it. */
  remove: (context: Context, order: PedidoJson) => void;
}

export interface SalesPart extends Partial<SalesSteps> {
  /** The types of documents that it is about; all of them without it. */
  of?: readonly string[];
  /** Whose steps run before these. */
  after?: readonly string[];
}

const parts = new Map<string, SalesPart>();
let inOrder: SalesPart[] | undefined;

export function joinSales(name: string, part: SalesPart): void {
  if (parts.has(name)) throw new Error(`"${name}" takes part in sales twice.`);
  parts.set(name, part);
  inOrder = undefined;
}

/** Each after those whose steps it needs. Areas that are not loaded, as in tests, are left out. */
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

/** A step of all who take part in such a document, in their order. */
export function stepsOf<Name extends keyof SalesSteps>(name: Name, { tipo = "ped" }: PedidoJson): SalesSteps[Name][] {
  inOrder ??= sortParts(parts);
  return inOrder.flatMap((part) => {
    const step = part[name] as SalesSteps[Name] | undefined;
    return step && (!part.of || part.of.includes(tipo)) ? [step] : [];
  });
}
