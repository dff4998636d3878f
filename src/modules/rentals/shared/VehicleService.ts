/*
 * Sets up the general create, read, update and delete service for vehicles: calls, grid columns
 * and search filter go to the base class, and columns take their captions from `vehicleFields`.
 * `getModel` gives the defaults of a new car, and `cloneRecord` draws on the same defaults to
 * reset what a copy must not inherit.
 */
import type { VehicleJson } from "#schema/produto/produto_pb.js";
import { FleetService as calls } from "#schema/fleet/fleet_calls.js";
import { gridColumns } from "@/core/fields/columns";
import { type BadgeKind, escapeHtml, statusBadgeHtml } from "@/core/format/html";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { vehicleFields } from "./fields";
import { codeText, vehicleStatuses, vehicleTypes } from "./tables";

/**
 * The position is the status code: 0, for no status, is "default", and 3, "Em manutenção", is
 * "warning". A status added to the table needs its kind here.
 */
const kinds: BadgeKind[] = ["default", "success", "info", "warning", "danger"];

/** The cars that a company rents out. */
export class VehicleService extends BaseCrudService<VehicleJson> {
  constructor() {
    super({
      calls,
      entityKey: "vehicle",
      filterModule: "fleet",
      fields: vehicleFields,
      findGridColumns: gridColumns(vehicleFields, {
        licensePlate: { width: 100 },
        model: { width: "*", minWidth: 150 },
        make: { width: 130 },
        year: { width: 70 },
        type: { width: 120 },
        status: { onCard: true, width: 140 },
        odometer: { width: 125, alignment: "right" },
        location: { width: 140 },
        dailyRate: { width: 105 },
      }),
      findFilters: [{ name: "main", label: "Placa, marca ou modelo", type: "textbox", width: 360 }],
    });
    this.setRecord();
  }

  /**
   * A missing status counts as 0, finds no text and shows "Sem situação". Fields other than status
   * and type return undefined.
   */
  styleCell = (field: string, { status = 0, type }: VehicleJson): string | undefined => {
    if (field === "status")
      return statusBadgeHtml(codeText(vehicleStatuses, status) || "Sem situação", kinds[status] ?? "default");
    return field === "type" ? escapeHtml(codeText(vehicleTypes, type)) : undefined;
  };

  /**
   * Builds a new object at each call, so no two cars share the `features` or `maintenanceHistory`
   * array.
   */
  override getModel(): VehicleJson {
    return {
      make: "",
      model: "",
      licensePlate: "",
      type: 1,
      fuelType: 1,
      fuelLevel: "8/8",
      status: 1,
      seats: 5,
      doors: 4,
      currency: "BRL",
      dailyRate: 0,
      weeklyRate: 0,
      monthlyRate: 0,
      odometer: 0,
      features: [],
      maintenanceHistory: [],
    };
  }

  /** Another car of the same model has its own plate and papers, repairs and place in the HQ Rental. */
  override cloneRecord(): void {
    // The base class makes the copy first; the resets below would otherwise be overwritten by it
    // or land on the first car.
    super.cloneRecord();
    // Taken from the defaults, so a copy of a car with 41000 on the odometer starts at 0, with
    // status 1 and an empty history.
    const { licensePlate, status, odometer, maintenanceHistory } = this.getModel();
    const own = { licensePlate, status, odometer, maintenanceHistory, fuelLevel: "8/8", vin: "", hqRentalId: "" };
    Object.assign(this.record, { ...own, lastSyncAt: undefined });
  }
}
