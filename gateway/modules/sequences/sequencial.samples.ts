/*
 * Creates three example counters, one for each way of counting: without restart, restarting daily
 * and restarting monthly. None has a time of last use, so each goes on from its given number.
 */
import { SequencialSchema } from "#schema/sequencial/sequencial_pb.js";
import type { Sample } from "../../core/samples/samples.ts";

const sample: Sample = (context) => {
  const records = context.records(SequencialSchema);
  records.create({ name: "Etiqueta de separação", prefix: "SEP-", digits: 6, currentSequence: 1284 });
  records.create({ name: "Senha do balcão", prefix: "B", digits: 3, currentSequence: 57, dailyReset: true });
  records.create({ name: "Protocolo de entrega", prefix: "ENT", digits: 5, currentSequence: 312, monthlyReset: true });
};
export default sample;
