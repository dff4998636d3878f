import type { VehicleJson } from "#schema/produto/produto_pb.js";
import type { Fields } from "../../../core/fields/fields.ts";

export const vehicleFields = {
  licensePlate: { caption: "Placa" },
  make: { caption: "Marca" },
  model: { caption: "Modelo" },
  year: { caption: "Ano" },
  type: { caption: "Categoria" },
  color: { caption: "Cor" },
  status: { caption: "Situação" },
  odometer: { caption: "Quilometragem" },
  location: { caption: "Onde está" },
  dailyRate: { caption: "Diária", type: "currency" },
  weeklyRate: { caption: "Semana", type: "currency" },
  monthlyRate: { caption: "Mês", type: "currency" },
} satisfies Fields<VehicleJson>;
