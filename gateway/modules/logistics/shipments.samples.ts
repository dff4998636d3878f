/** Shipments in every state, with orders that were sold before. */
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { Context } from "../../core/context.ts";
import type { Sample } from "../../core/samples/samples.ts";
import { DRIVER } from "../identity/shared/sampleUsers.ts";
import { recordDelivery } from "./deliveries.rules.ts";
import { cancelDispatch, check, complete, create, depart, load } from "./shipments.rules.ts";
import { shipments } from "./shipments.ts";

export const demoOnly = true;
/**
 * Drivers, carriers and pending orders are read from the records, not made here, so they have to
 * be stored first. A trip that finds no order creates no shipment.
 */
export const after = ["person", "soldDocuments"];

const HOUR = 3_600_000;
interface Trip {
  count: number;
  /** Hours since the departure. */
  hours?: number;
  /** Number of orders that are delivered already. */
  delivered?: number;
  /**
   * Runs as the last step of a trip. `left` is the departure in milliseconds, which is the present
   * time for a trip without hours.
   */
  end?: (context: Context, id: string, left: number) => void;
}
/**
 * The position in this list matters: earlier trips take their orders first, and the index picks
 * the driver, the carrier and the plate. The second trip is the one that stays on the road, with
 * one order delivered.
 */
const trips: Trip[] = [
  {
    count: 4,
    hours: 52,
    delivered: 3,
    // With four orders loaded, the first three are delivered by now and the last one fails 2 hours
    // after the departure. The trip ends 6 hours after it, so 46 hours ago.
    end(context, id, left) {
      const { orderId } = shipments(context).get(id).orders!.at(-1)!;
      const happenedAt = iso(left + 2 * HOUR);
      const failed = { newStatus: "DELIVERY_FAILED", failureReason: "Ninguém no endereço" } as const;
      recordDelivery(context, { id, orderId, happenedAt, ...failed }, []);
      complete(context, id, [], iso(left + 6 * HOUR));
    },
  },
  { count: 5, hours: 3, delivered: 1 },
  { count: 3, end: check },
  { count: 2 },
  { count: 2, end: (context, id) => void cancelDispatch(context, id, "O caminhão quebrou antes da saída", []) },
];
/**
 * The trips above may use this although it is defined below them, as their functions run only when
 * the sample does.
 */
const iso = (time: number) => new Date(time).toISOString();

const sample: Sample = (context, size) => {
  if (size !== "full") return;
  const people = context.records(PersonSchema).list();
  const withRole = (role: string) =>
    people.filter(
      ({ status, tags = [] }) => status === "PERSON_STATUS_ACTIVE" && tags.some(({ value }) => value === role),
    );
  const [drivers, carriers] = [withRole("driver"), withRole("transporter")];
  // The driver on the road has an account of his own.
  const account = context.users.list().find(({ name }) => name === DRIVER);
  // Index of the driver whom the second trip gets below. Two or more drivers give 1; a single one
  // gives 1 % 1 = 0; without drivers it is 0 too, and the entry is missing.
  const ON_ROAD = 1 % Math.max(1, drivers.length);
  if (account && drivers[ON_ROAD]) {
    drivers[ON_ROAD] = context
      .records(PersonSchema)
      .update(
        drivers[ON_ROAD].id!,
        { ...drivers[ON_ROAD], name: account.name, usuarioId: account.id, usuarioNome: account.name },
        { version: false },
      );
  }
  let open = context
    .records(PedidoSchema)
    .list({
      match: { tipo: "ped", situacao: "PENDENTE" },
      orderBy: [{ fieldName: "numero", direction: "DESC" }],
      limit: 60,
    })
    .filter(
      ({ produtos = [], dataHoraEntrega, liberacaoNecessaria, liberacaoPendente, acompanhamento }) =>
        produtos.length &&
        !dataHoraEntrega &&
        !liberacaoNecessaria &&
        !liberacaoPendente &&
        // Leave out orders that are on their way already.
        acompanhamento?.code !== "EM_ROTA",
    );
  // Act as the company's administrator.
  const { store, orgId } = context;
  const office = context.users
    .list()
    .filter(({ orgs }) => orgs?.[orgId])
    .map((user) => new Context(store, { user, orgId }))
    .find((user) => user.can("logistica.carregamento.altera") && user.can("vendas.pedido.consulta"));
  if (!office) return;
  trips.forEach(({ count, hours = 0, delivered = 0, end }, index) => {
    const left = Date.now() - hours * HOUR;
    const loadedAt = iso(left - HOUR);
    // Times are compared as ISO text, so an order without a creation time passes as the empty
    // text. Nothing may be loaded before it was ordered.
    const chosen = open.filter(({ createdAt = "" }) => createdAt < loadedAt).slice(0, count);
    if (!chosen.length) return;
    // Takes the chosen orders out, so that no order gets onto two trips.
    open = open.filter((order) => !chosen.includes(order));
    const { id = "" } = create(office, {
      driverPersonId: drivers[index % Math.max(1, drivers.length)]?.id,
      carrierPersonId: carriers[index % Math.max(1, carriers.length)]?.id,
      vehiclePlate: `FRT${index}B4${index}`,
    });
    const ids = chosen.map((order) => order.id!);
    load(office, id, ids, [], loadedAt);
    // Without hours the shipment stays loaded but does not depart.
    if (hours) {
      check(office, id);
      depart(office, id, [], left);
    }
    for (const { id: orderId, pessoa } of chosen.slice(0, delivered)) {
      // Trips with deliveries need more than 2 hours, or this time would be in the future.
      const happenedAt = iso(left + 2 * HOUR);
      recordDelivery(office, { id, orderId, newStatus: "DELIVERED", recipientName: pessoa?.nome, happenedAt }, []);
    }
    end?.(office, id, left);
  });
};
export default sample;
