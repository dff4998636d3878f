/** Guests who order one thing after the other, what kitchen and bar hear of it, and tables that are kept for others. */
import type { ActionResponseJson } from "#schema/mesas/mesas_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { EnviarProducaoResponseJson } from "#schema/pedido/production_pb.js";
import { newId } from "../core/records.ts";
import type { Line } from "./paper.ts";
import { drawLine, linesText, readSale, typedPrice } from "./sales.ts";
import { step, type Choice } from "./story.ts";
import { addTo, bookings, numbers, openKitchen, payTable, tables, type Table } from "./tables.ts";
import { customers, type Customer, type Town } from "./town.ts";

const HOUR = 60 * 60_000;
const drawTable = (choice: Choice, town: Town) => choice.one(tables(town).filter(({ isOver }) => !isOver));

/** Whoever sits there orders something; if nobody does, new guests take the table. */
export const orderAtTable = step<{ number: number; line: Line }>({
  weight: 6,
  // Any number may be drawn, taken or not, because a free table is opened on the way.
  draw: (choice, town) => ({ number: choice.one(numbers), line: drawLine(choice, town) }),
  says: ({ number, line }) => `At table ${number} somebody orders ${linesText([line])}.`,
  take: async ({ number, line }, town) => {
    openKitchen(town);
    // Tables that are over stay in the list, so the number alone could find guests who have gone.
    let table = tables(town).find((one) => one.number === number && !one.isOver);
    if (!table) {
      const consumptionControl = { type: "table", number, guestsCount: 2 };
      const { pedido } = await town.call<{ pedido: PedidoJson }>("Ana", "POST", "/pedidos", {
        pedido: { tipo: "ped", consumptionControl, acrescimoPercentual: 10 },
      });
      table = { id: pedido.id!, number, lines: [], made: new Map() };
      tables(town).push(table);
    }
    const product = { produtoId: line.product, quantidade: line.quantity, ...typedPrice(town, line) };
    await town.call("Ana", "POST", `/pedidos/${table.id}/produtos`, { productId: newId(), product });
    town.paper.carry("shop", "guest", line.product, line.quantity, table);
    table.lines.push(line);
    // Kitchen and bar now know too little. Until tellKitchen has run, the table can be drawn
    // there, and the comparison of dishes passes over it.
    table.isTold = false;
  },
});

/** They want more of it, or less, or nothing. */
export const orderOtherwise = step<{ table: Table; place: number; quantity: number }>({
  weight: 4,
  draw: (choice, town) => {
    const table = drawTable(choice, town);
    return { table, place: choice.one([...table.lines.keys()]), quantity: choice.number(0, 4) };
  },
  says: ({ table, place, quantity }) =>
    `Table ${table.number} wants ${quantity || "none"} instead of ${linesText([table.lines[place]!])}.`,
  take: async ({ table, place, quantity }, town) => {
    // The place in table.lines is used as the place in the sale's products too. Both lists must
    // therefore keep the same order and length, or another line would be changed.
    const known = (await readSale(town, table)).produtos![place]!;
    const path = `/pedidos/${table.id}/produtos/${known.id}`;
    if (quantity) await town.call("Ana", "PUT", path, { product: { ...known, quantidade: quantity }, known });
    else await town.call("Ana", "DELETE", path);
    const line = table.lines[place]!;
    // Only the difference is carried: from 3 to 1 gives -2, and from 3 to none gives -3.
    town.paper.carry("shop", "guest", line.product, quantity - line.quantity, table);
    // A line that was deleted from the sale has to go here as well, so that the places after it
    // still fit.
    table.lines = quantity ? table.lines.with(place, { ...line, quantity }) : table.lines.toSpliced(place, 1);
    table.isTold = false;
  },
});

/** Kitchen and bar make what their tickets say. One that did not come out is sent again. */
export const tellKitchen = step<{ table: Table; isJammed: boolean }>({
  weight: 8,
  // Tables that are over are not left out: when guests leave, the kitchen still has to hear that
  // their dishes are no longer wanted.
  draw: (choice, town) => ({
    table: choice.one(tables(town).filter(({ isTold }) => !isTold)),
    isJammed: choice.one([false, false, true]),
  }),
  says: ({ table, isJammed }) =>
    `Ana sends the orders of table ${table.number} to kitchen and bar${isJammed ? ", whose printer has no paper" : ""}.`,
  take: async ({ table, isJammed }, town) => {
    const path = `/pedidos/${table.id}/producao`;
    const { jobs = [] } = await town.call<EnviarProducaoResponseJson>("Ana", "POST", path);
    // Puts the items of all jobs in one list, each with its printer and whether it came out. A jam
    // stops only what goes to the printer called Bar.
    const tickets = jobs.flatMap(({ impressora, itens = [] }) =>
      itens.map((item) => ({
        ...item,
        impressoraId: impressora!.id,
        impresso: !isJammed || impressora!.nome !== "Bar",
      })),
    );
    // Tickets that did not come out are reported too, with impresso false.
    const itens = tickets.map(({ itemId, impressoraId, impresso }) => ({ itemId, impressoraId, impresso }));
    if (itens.length) await town.call("Ana", "POST", `${path}/confirma`, { itens });
    // A cancelled ticket takes away what an earlier one added: 3 made and 2 cancelled leave 1.
    // What was not printed changes nothing, as nobody could read it.
    for (const { nome = "", quantidade = 0, cancelado, impresso } of tickets)
      if (impresso) addTo(table.made, nome, cancelado ? -quantidade : quantidade);
    // One ticket that failed keeps the table untold, so this step can draw it again. Without any
    // tickets this is true, and the table counts as told.
    table.isTold = tickets.every(({ impresso }) => impresso);
  },
});

export const payBillOfTable = step<{ table: Table }>({
  weight: 3,
  // The table is drawn first and then filtered as a list of one, so a table without lines leaves
  // nothing to choose.
  draw: (choice, town) => ({ table: choice.one([drawTable(choice, town)].filter(({ lines }) => lines.length)) }),
  says: ({ table }) => `The guests of table ${table.number} pay ${linesText(table.lines)}, and go.`,
  take: async ({ table }, town) => {
    await payTable(town, table, table.lines);
    // Frees the number: the next order there opens a new sale. What kitchen and bar have not heard
    // yet can still be sent.
    table.isOver = true;
  },
});

/** The guests have waited too long, and go. */
export const leaveTable = step<{ table: Table }>({
  weight: 1,
  draw: (choice, town) => ({ table: drawTable(choice, town) }),
  says: ({ table }) => `The guests of table ${table.number} go without having got anything.`,
  take: async ({ table }, town) => {
    await town.call("Ana", "POST", `/pedidos/${table.id}/cancel`, { reason: "Demorou demais" });
    // All goods go back on paper before the next statement empties the lines they are read from.
    for (const { product, quantity } of table.lines) town.paper.carry("guest", "shop", product, quantity, table);
    // Untold again, because kitchen and bar may have made dishes for lines that are gone now. The
    // next tickets have to bring the count down to nothing.
    Object.assign(table, { lines: [], isOver: true, isTold: false });
  },
});

/** Others may sit there until he comes. */
export const reserveTable = step<{ number: number; name: Customer; hours: number }>({
  weight: 2,
  draw: (choice) => ({
    number: choice.one(numbers),
    name: choice.one(Object.keys(customers) as Customer[]),
    hours: choice.one([2, 0, 26, 50]),
  }),
  says: ({ number, name, hours }) => `${name} reserves table ${number}, in ${hours} hours.`,
  take: async ({ number, name, hours }, town) => {
    const from = Date.now() + hours * HOUR;
    const until = from + 3 * HOUR;
    // Two spans overlap if each begins before the other ends. A booking from 12 to 15 does not
    // hinder one from 15 to 18, but it does hinder one from 14 to 17.
    const isPromised = bookings(town).some((one) => one.number === number && one.from < until && from < one.until);
    // Guests who sit there now stand in the way only of a booking that begins at once.
    const isTaken = !hours && tables(town).some((one) => one.number === number && !one.isOver);
    const { success } = await town.call<ActionResponseJson>("Ana", "POST", "/mesas/reserve", {
      ...{ number, reservedBy: name },
      ...{ reservedFrom: new Date(from).toISOString(), reservedUntil: new Date(until).toISOString() },
    });
    // The booking must succeed exactly when the table is neither promised nor taken. Equal values
    // are therefore wrong both ways: given although not free, or refused although free.
    if (Boolean(success) === (isPromised || isTaken))
      throw new Error("A table is promised to one, and only if it is free.");
    if (success) bookings(town).push({ number, name, from, until });
  },
});
