/*
 * Extends the service of orders with what a rental adds: a `rentCar` block on the record that
 * holds car, period, licence, extras and charges. Lists go through `buildListRequest`, which turns
 * the filters on that block into conditions before the base class builds the rest. Edits of car
 * and renter write into the block of the open record, while extras, charges, rates and the return
 * are calls whose answer is a whole reservation, which then replaces the open one by `take`. Those
 * calls name the rental by its id, so adding an extra or a charge first makes sure that it has
 * been created.
 */
import { ReservationService } from "#schema/reservation/reservation_calls.js";
import type { CheckAvailabilityResponseJson } from "#schema/reservation/reservation_pb.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { RentCarJson } from "#schema/pedido/rent_car_pb.js";
import type { ListPedidoRequestJson } from "#schema/pedido/service_pb.js";
import type { PersonJson } from "#schema/person/person_pb.js";
import type { VehicleJson } from "#schema/produto/produto_pb.js";
import { PedidoService as orderCalls } from "#schema/pedido/service_calls.js";
import { RentCarService as calls } from "#schema/rentcar/rentcar_calls.js";
import type { ImportRequestJson, RentableVehicleJson } from "#schema/rentcar/rentcar_pb.js";
import type { ChargeJson, ExtraJson } from "#schema/rentcarmodel/rentcarmodel_pb.js";
import { keptBound } from "@/core/format/dates";
import { type BadgeKind, escapeHtml, statusBadgeHtml } from "@/core/format/html";
import { formatPhone } from "@/core/format/text";
import { $style } from "@/core/kit/statusColors";
import type { FindFilter, GridColumn, ListParams } from "@/core/services/BaseService";
import { errorRecord, logged } from "@/core/services/errors";
import { OnceKeys } from "@/core/services/once";
import { useAppStore } from "@/core/stores/app";
import { PedidoService } from "@/modules/orders/shared/PedidoService";
import { openCents } from "@/modules/orders/shared/totals";
import { chargeTypeOptions } from "./charges";
import { licenceOf } from "./renter";
import { carOf, noCar } from "./vehicle";

const TYPE = "TIPO_RENT_CAR";
/** The outside system takes its time. */
export const IMPORT_TIMEOUT = 5 * 60_000;

/**
 * The empty value means no choice of status, and `getFilters` uses it as the default.
 */
export const statusOptions = [
  { text: "Todos", value: "" },
  { text: "Pendente", value: "PENDENTE" },
  { text: "Fechado", value: "FECHADO" },
  { text: "Cancelado", value: "CANCELADO" },
];
/**
 * A status that is not a key here gets the badge kind "info" in `styleCell`.
 */
const situations: Record<string, BadgeKind> = { FECHADO: "success", CANCELADO: "danger", PENDENTE: "pending" };

/**
 * `styleCell` compares against the names `situacao`, `pessoa.nome`, `valorTotal` and
 * `valorTotalPago`, so a column renamed here loses its styling unless it is renamed there too.
 */
const columns: GridColumn[] = [
  { name: "situacao", caption: "Situação", width: 114 },
  { name: "rentCar.reservationNumber", caption: "Nº Reserva", width: 82 },
  { name: "pessoa.nome", caption: "Cliente", width: "*", minWidth: 140, onCard: "title" },
  { name: "rentCar.vehicleMake", caption: "Marca", width: 92 },
  { name: "rentCar.vehicleModel", caption: "Modelo", width: 84 },
  { name: "rentCar.vehicleLicensePlate", caption: "Placa", width: 88, onCard: true },
  {
    name: "rentCar.startDate",
    caption: "Retirada",
    type: "date",
    format: "dd/MM/yyyy HH:mm",
    width: 138,
    onCard: true,
  },
  { name: "rentCar.endDate", caption: "Devolução", type: "date", format: "dd/MM/yyyy HH:mm", width: 138 },
  { name: "valorTotal", caption: "Total", type: "currency", width: 98 },
  { name: "valorTotalPago", caption: "Pago", type: "currency", width: 98 },
];

/**
 * Field and side joined give the name of a filter: "rentCar.startDate" and "Gte" make
 * "rentCar.startDateGte". `getFilters` spells the same names out, so both places have to change
 * together.
 */
const bounds = [
  ["rentCar.startDate", "Gte"],
  ["rentCar.startDate", "Lte"],
  ["rentCar.endDate", "Gte"],
  ["rentCar.endDate", "Lte"],
] as const;
/**
 * Here the filter bears the name of the field itself, with no side added.
 */
const texts = [
  "rentCar.vehicleId",
  "rentCar.vehicleMake",
  "rentCar.vehicleModel",
  "rentCar.vehicleLicensePlate",
] as const;

/**
 * The value is null at run time although its type says undefined, so fields set to it stay in the
 * JSON, where undefined ones would be dropped.
 */
const none = null as unknown as undefined;
/**
 * A function and not a constant, so that each rental gets its own `extras` and `charges` arrays.
 * The order of the entries counts: `noCar()` sets `vehicleOdometer` to 0, and the line after it
 * turns that into null for a rental that has never had a car.
 */
const newRental = (): RentCarJson => ({
  reservationNumber: none,
  reference: none,
  startDate: none,
  endDate: none,
  pickupTime: none,
  returnTime: none,
  pickupLocation: none,
  returnLocation: none,
  ...licenceOf(),
  ...noCar(),
  vehicleOdometer: none,
  extras: [],
  charges: [],
  hqRentalId: none,
  lastSyncAt: none,
});

/**
 * What a question about availability needs. Car and dates may be missing here, but
 * `availabilityOf` takes them as given; `checkVehicleAvailability` is the method that tests for
 * them first.
 */
export interface Period {
  vehicleId?: string | null;
  vehicleName?: string;
  startDate?: string | null;
  endDate?: string | null;
  currentOrderId?: string;
}

/** Car rentals: sales documents with a car of the fleet, a period, extras and charges. */
export class RentCarService extends PedidoService {
  readonly statusOptions = statusOptions;
  readonly chargeTypeOptions = chargeTypeOptions;
  /**
   * Kept for the life of the service, so that a repeated `complete` asks the same store for its
   * key.
   */
  private readonly keys = new OnceKeys();

  constructor() {
    super(TYPE);
    this.filterModule = "rentcar";
    this.findGridColumns = columns;
  }

  // --- Lists

  override getFilters(): FindFilter[] {
    const date = (name: string, label: string): FindFilter => ({ name, label, type: "date", extraFilter: true });
    const text = (name: string, label: string): FindFilter => ({ name, label, type: "textbox", extraFilter: true });
    return [
      {
        name: "main",
        label: "Busca por Nº Reserva, Nome, CPF/CNPJ, Placa, Marca ou Modelo",
        type: "textbox",
        width: "400px",
      },
      { name: "situacao", label: "Situação", type: "combobox", default: "", options: statusOptions },
      date("rentCar.startDateGte", "Retirada (A partir)"),
      date("rentCar.startDateLte", "Retirada (Até)"),
      date("rentCar.endDateGte", "Devolução (A partir)"),
      date("rentCar.endDateLte", "Devolução (Até)"),
      text("rentCar.vehicleId", "Veículo"),
      text("rentCar.vehicleMake", "Marca"),
      text("rentCar.vehicleModel", "Modelo"),
      text("rentCar.vehicleLicensePlate", "Placa"),
    ];
  }

  /**
   * Splits the parameters in two: the filters on the rental block become conditions, and the
   * others go to the base class as they are. A start from a given day, for example, leaves
   * `rentCar.startDateGte` out of the parameters and adds a condition on `rentCar.startDate` with
   * the operator GTE.
   */
  override buildListRequest(params: ListParams): ListPedidoRequestJson {
    // The eight filter names handled here; left among the others, they would reach the base class
    // as parameters too.
    const own = new Set<string>([...bounds.map(([name, side]) => name + side), ...texts]);
    const others = Object.fromEntries(Object.entries(params).filter(([name]) => !own.has(name))) as ListParams;
    // A copy, so that the pushes below do not lengthen the caller's own array.
    const conditions: FilterConditionJson[] = [...((params.conditions as FilterConditionJson[] | undefined) ?? [])];
    for (const [fieldName, side] of bounds) {
      // The side tells `keptBound` which end of the period the value is; a bound that comes back
      // empty adds no condition.
      const value = keptBound(params[fieldName + side], side === "Gte" ? "from" : "to");
      if (value) conditions.push({ fieldName, operator: side === "Gte" ? "GTE" : "LTE", value });
    }
    for (const fieldName of texts) {
      // A missing value and one of blanks alone both end as the empty string and add no condition.
      const value = String(params[fieldName] ?? "").trim();
      if (value) conditions.push({ fieldName, operator: "CONTAINS", value });
    }
    // Backslashes are taken out of the search text before the base class sees it: "AB\12" is
    // looked for as "AB12".
    if (typeof others.main === "string") others.main = others.main.replaceAll("\\", "");
    // With no conditions the spread of 0 adds nothing. Otherwise the list comes after `others` and
    // so replaces the caller's conditions, which it already contains.
    return super.buildListRequest({ ...others, ...(conditions.length && { conditions }) });
  }

  /**
   * Calls the list of orders directly with the request built above. An answer without a list
   * becomes an empty array, so callers can iterate without a test.
   */
  override async crudList(params: ListParams = {}): Promise<PedidoJson[]> {
    return (
      (await logged("Erro ao listar reservas:", this.call(orderCalls.list, this.buildListRequest(params))))
        .pedidoList ?? []
    );
  }

  override crudCreate(record?: PedidoJson) {
    return logged("Erro ao criar reserva:", super.crudCreate(record));
  }

  override crudUpdate(...given: Parameters<PedidoService["crudUpdate"]>) {
    return logged("Erro ao atualizar reserva:", super.crudUpdate(...given));
  }

  override crudDelete(...given: Parameters<PedidoService["crudDelete"]>) {
    return logged("Erro ao excluir reserva:", super.crudDelete(...given));
  }

  /**
   * The answer has three shapes: markup for status and renter, a colour for the two amounts, and
   * undefined for the other columns. Since the strings are markup, name and phone are escaped
   * before they go in.
   */
  styleCell = (column: string, row: PedidoJson): string | { color: string } | undefined => {
    if (column === "situacao") return statusBadgeHtml(row.situacao, situations[row.situacao ?? ""] ?? "info");
    if (column === "pessoa.nome") {
      const phone = row.pessoa?.telefone
        ? `<span class="rental-phone">Tel: ${escapeHtml(formatPhone(row.pessoa.telefone))}</span>`
        : "";
      return `<span class="rental-renter"><span>${escapeHtml(row.pessoa?.nome)}</span>${phone}</span>`;
    }
    if (column !== "valorTotal" && column !== "valorTotalPago") return undefined;
    // Both amounts take their colour from what is still open, not from their own value: red while
    // `openCents` is not zero, green once it is.
    return { color: openCents(row) ? $style.colorRed : $style.colorGreen };
  };

  // --- The open rental

  override getModel(): PedidoJson {
    // A block that the base model already brings is kept; only a missing one is made new.
    const model = super.getModel();
    return { ...model, rentCar: model.rentCar ?? newRental() };
  }

  /**
   * Fills the gaps on the very object that was passed in, after the base class has had it. A block
   * that exists but lacks its lists gets empty ones, so later code can add to them or loop over
   * them.
   */
  override setModel(order: PedidoJson): void {
    super.setModel(order);
    order.rentCar ??= newRental();
    order.rentCar.extras ??= [];
    order.rentCar.charges ??= [];
  }

  /**
   * A missing block is created and stored on the record at the first access, so that what callers
   * write into the result ends up in the rental. Reading it can therefore change the record.
   */
  private get block(): RentCarJson {
    return (this.record.rentCar ??= newRental());
  }

  /** `back`: how the car came back that the renter exchanges for this one. */
  applyVehicleFromRegistry(vehicle?: VehicleJson | null, back: RentCarJson = {}): void {
    // `back` is applied last and wins over the registry: with 41000 on the registered car and a
    // `vehicleOdometer` of 41250 in `back`, the rental gets 41250. Without a vehicle the block
    // stays as it was, so taking a car away needs `clearVehicleSelection`.
    if (vehicle) Object.assign(this.block, carOf(vehicle), back);
  }

  clearVehicleSelection(): void {
    // Overwrites the fields of the car instead of deleting them; the odometer becomes 0 and the
    // others null. Period, licence and extras are untouched.
    Object.assign(this.block, noCar());
  }

  /** Whether the car is free; nothing is asked before car and period are known. */
  async checkVehicleAvailability(period: Period): Promise<boolean> {
    const { vehicleId, startDate, endDate } = period;
    // True can also mean that nothing was asked, because car or a date is missing. Once asked,
    // only an explicit true counts as free; an answer without `available` gives false.
    return !vehicleId || !startDate || !endDate || (await this.availabilityOf(period)).available === true;
  }

  async availabilityOf({
    vehicleId,
    vehicleName,
    startDate,
    endDate,
    currentOrderId,
  }: Period): Promise<CheckAvailabilityResponseJson> {
    // The order's own id goes along as the source to exclude, or an empty text while it has none.
    // The exclamation marks only quiet the type checker: car and both dates must be there when
    // this is called.
    return this.call(ReservationService.checkAvailability, {
      excludeSourceId: currentOrderId || "",
      entity: { id: vehicleId!, name: vehicleName || "", type: "vehicle" },
      startDate: startDate!,
      endDate: endDate!,
      blockingStatus: ["PENDING", "CONFIRMED"],
    });
  }

  /** The driving licence goes with its owner. */
  override async setPessoa(person: PersonJson): Promise<void> {
    // Runs before the first await, so the licence in the block is already the new person's while
    // the base class is still at work.
    Object.assign(this.block, licenceOf(person));
    await super.setPessoa(person);
  }

  /**
   * The record is read after the wait, so the caller gets it as `setPessoa` left it.
   */
  async setCustomer(person: PersonJson): Promise<{ record: PedidoJson }> {
    await this.setPessoa(person);
    return { record: this.record };
  }

  /**
   * Dates are sent as a pair or not at all: with only one of them known, the request carries
   * neither. The rental's own id goes along, empty for one that is not saved yet.
   */
  async listVehicles(): Promise<RentableVehicleJson[]> {
    const { startDate, endDate } = this.block;
    return (
      (
        await this.call(calls.listVehicles, {
          ...(startDate && endDate && { startDate, endDate }),
          reservationId: this.record.id ?? "",
        })
      ).vehicles ?? []
    );
  }

  // --- What it costs. Extras and charges bear ids, so that a second try is still the same one.

  private async changed(change: Promise<{ reservation?: PedidoJson }>): Promise<PedidoJson> {
    // The common end of the calls that change a rental: waits for the answer and hands its
    // reservation to `take`. If the call fails, the rejection goes to the caller before `take`
    // runs, so the open record is not replaced.
    return this.take((await change).reservation!);
  }

  applyRates(): Promise<PedidoJson> {
    return this.changed(this.call(calls.applyRates, { id: this.record.id }, { skipDedup: true }));
  }

  async addExtra(extra: ExtraJson): Promise<PedidoJson> {
    // Must come before the call is built, because a new rental has no id until then and
    // `this.record.id` is read in the next statement.
    await this.ensureCreated();
    return this.changed(this.call(calls.addExtra, { reservationId: this.record.id, extra }, { skipDedup: true }));
  }

  /**
   * Does not create the rental first, since an extra to remove implies one that is saved; the same
   * holds for `removeCharge`.
   */
  removeExtra(extraId: string): Promise<PedidoJson> {
    return this.changed(this.call(calls.removeExtra, { reservationId: this.record.id, extraId }, { skipDedup: true }));
  }

  async addCharge(charge: ChargeJson): Promise<PedidoJson> {
    // As with extras, the id is read only after this wait.
    await this.ensureCreated();
    return this.changed(this.call(calls.addCharge, { reservationId: this.record.id, charge }, { skipDedup: true }));
  }

  removeCharge(chargeId: string): Promise<PedidoJson> {
    return this.changed(
      this.call(calls.removeCharge, { reservationId: this.record.id, chargeId }, { skipDedup: true }),
    );
  }

  /**
   * The key is asked for with the whole request as text. A second try with the same figures gives
   * the same text, while another odometer reading, fuel level or note gives a different one and so
   * counts as another return.
   */
  complete(finalOdometer: number, finalFuelLevel: string, notes: string, chargesLateDays = false): Promise<PedidoJson> {
    const request = { id: this.record.id, finalOdometer, finalFuelLevel, notes, chargesLateDays };
    return this.changed(
      this.call(calls.completeReservation, request, { once: this.keys.of("return", JSON.stringify(request)) }),
    );
  }

  /** The car is on the road after all; answers with whom it was promised to meanwhile. */
  async undoReturn(): Promise<string> {
    // Does not go through `changed`, which would hand back the reservation alone, and `promised`
    // is needed from the same answer.
    const answer = await this.call(calls.undoReturn, { id: this.record.id }, { skipDedup: true });
    this.take(answer.reservation!);
    return answer.promised ?? "";
  }

  setNotPickedUp(notPickedUp: boolean): Promise<PedidoJson> {
    return this.changed(this.call(calls.setNotPickedUp, { id: this.record.id, notPickedUp }, { skipDedup: true }));
  }

  /** Makes the services of rentals that the company lacks, so that their taxes can be set before the first one. */
  async syncDefaultServices(): Promise<{ total: number; created: number }> {
    // The defaults turn counts that are absent from the answer into 0.
    const { totalDefaultServices: total = 0, createdCount: created = 0 } = await this.call(calls.syncDefaultServices, {
      orgId: useAppStore().currentOrg.id,
    });
    return { total, created };
  }

  // --- The outside system

  syncWithHQRental(): Promise<PedidoJson> {
    // A rental without an outside id sends an empty text for it. The long timeout of the import
    // applies here too.
    return this.changed(
      this.call(
        calls.syncWithHQRental,
        { id: this.record.id, hqRentalId: this.block.hqRentalId ?? "" },
        { timeout: IMPORT_TIMEOUT, skipDedup: true },
      ),
    );
  }

  /** Takes one reservation over, by its number or by criteria, and opens it. */
  async importFromHQ(
    criteria: string | Pick<ImportRequestJson, "reservationNumber" | "startDate" | "endDate">,
  ): Promise<{ record: PedidoJson; importedList: PedidoJson[] }> {
    // A plain text is taken as the reservation number and sends no dates; an object may bring
    // number, dates or both.
    const isText = typeof criteria === "string";
    const reservationNumber = isText ? criteria : criteria.reservationNumber;
    const dates = isText ? {} : { startDate: criteria.startDate, endDate: criteria.endDate };
    // Being async, this turns the errors thrown inside into rejections, so that `logged` sees them
    // just like a failed call.
    const bring = async () => {
      const request = { reservationNumber, ...dates, forceUpdate: true };
      const { pedidoList: importedList = [], failures = [] } = await this.call(calls.import, request, {
        timeout: IMPORT_TIMEOUT,
      });
      const [first] = importedList;
      // Failures count only when nothing was imported; the first message is then the error. With
      // at least one reservation they are passed over.
      if (!first && failures.length) throw errorRecord(failures[0]!.message ?? "");
      // Catches an empty answer and also a first entry without a reservation number. Both checks
      // stand before the record is touched, so a failed import leaves the open rental in place.
      if (!first?.rentCar?.reservationNumber) throw errorRecord("Reserva não encontrada no HQ Rental");
      // The imported rental exists already, so it must not be treated as new when it is saved.
      // Only the first one is opened; the whole list goes back to the caller.
      this.isNewRecord = false;
      this.setRecord(first);
      return { record: this.record, importedList };
    };
    return logged("Erro ao importar reserva do HQ Rental:", bring());
  }
}
