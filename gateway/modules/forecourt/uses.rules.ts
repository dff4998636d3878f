/** Tanks and pumps with nozzles cannot be deleted: nozzles refer to them by number. */
import { BicoSchema } from "#schema/bico/bico_pb.js";
import { BombaSchema, type BombaJson } from "#schema/bomba/bomba_pb.js";
import { TanqueSchema, type TanqueJson } from "#schema/tanque/tanque_pb.js";
import { livesOn } from "../../core/uses.ts";

for (const [of, at] of [
  [TanqueSchema, "numTanque"],
  [BombaSchema, "numBomba"],
] as const)
  livesOn({
    of,
    by: BicoSchema,
    at,
    named: ({ numero }: TanqueJson | BombaJson) => [numero],
    words: ["o bico", "bicos"],
  });
