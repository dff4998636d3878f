/*
 * Gives the fields of cars, rentals, charges, extras and returns their captions, and where needed
 * a type or a list of options. `satisfies` ties each table to the JSON type it describes, so a key
 * that the type lacks fails at compile time while the exact keys stay known. The tables list only
 * some of the fields of their types.
 */
import type { CompleteReservationRequestJson } from "#schema/rentcar/rentcar_pb.js";
import type { ChargeJson, ExtraJson } from "#schema/rentcarmodel/rentcarmodel_pb.js";
import type { RentCarJson } from "#schema/pedido/rent_car_pb.js";
import type { VehicleJson } from "#schema/produto/produto_pb.js";
import { type Fields, OF } from "../../../core/fields/fields.ts";
import { codeOptions, fuelTypes, vehicleStatuses, vehicleTypes } from "./tables.ts";

/**
 * Codes become options with text values: category 2 is offered as value "2" with the label
 * "Compacto". `VehicleService` builds its grid from this table, so a changed caption shows there
 * as well.
 */
export const vehicleFields = {
  licensePlate: { caption: "Placa" },
  make: { caption: "Marca" },
  model: { caption: "Modelo" },
  year: { caption: "Ano" },
  type: { caption: "Categoria", options: codeOptions(vehicleTypes) },
  color: { caption: "Cor" },
  status: { caption: "Situação", options: codeOptions(vehicleStatuses) },
  odometer: { caption: "Quilometragem", type: "number" },
  fuelType: { caption: "Combustível", options: codeOptions(fuelTypes) },
  features: { caption: "Opcionais" },
  imageUrl: { caption: "Foto" },
  hqRentalId: { caption: "Código no HQ Rental" },
  location: { caption: "Onde está" },
  dailyRate: { caption: "Diária", type: "currency" },
  weeklyRate: { caption: "Semana", type: "currency" },
  monthlyRate: { caption: "Mês", type: "currency" },
} satisfies Fields<VehicleJson>;

/**
 * `customerLicenseNum` is the field that `licenceOf` fills from the chosen person.
 */
export const rentCarFields = {
  [OF]: "pedido.RentCar",
  pickupLocation: { caption: "Local da retirada" },
  returnLocation: { caption: "Local da devolução" },
  customerLicenseNum: { caption: "CNH" },
  reference: { caption: "Referência da reserva" },
} satisfies Fields<RentCarJson>;

export const chargeFields = {
  [OF]: "rentcarmodel.Charge",
  name: { caption: "Cobrança" },
  description: { caption: "Descrição" },
} satisfies Fields<ChargeJson>;

export const extraFields = {
  [OF]: "rentcarmodel.Extra",
  name: { caption: "Adicional" },
  description: { caption: "Descrição" },
} satisfies Fields<ExtraJson>;

export const carReturnFields = {
  [OF]: "rentcar.CompleteReservationRequest",
  notes: { caption: "Observações" },
} satisfies Fields<CompleteReservationRequestJson>;
