import { ServicoSchema } from "#schema/servico/servico_pb.js";
import type { Sample } from "../../core/samples/samples.ts";

type Row = [nome: string, codigo: string, un: string, valorUnitario: number, recompraDias?: number];

const services: Row[] = [
  ["Montagem de cesta de presente", "S001", "UN", 18], ["Entrega na cidade", "S002", "UN", 12], ["Entrega expressa", "S003", "UN", 25],
  ["Degustação guiada de cafés", "S004", "UN", 85], ["Curso de barista", "S005", "UN", 320], ["Aluguel de máquina de espresso", "S006", "MÊS", 450, 30],
  ["Manutenção preventiva de máquina de espresso", "S007", "UN", 180, 180], ["Troca de vedação do grupo", "S008", "UN", 95],
  ["Regulagem de moinho", "S009", "UN", 70, 90], ["Limpeza química da caldeira", "S010", "UN", 240, 365],
  ["Diagnóstico técnico", "S011", "UN", 60], ["Hora técnica", "S012", "H", 110], ["Deslocamento", "S013", "KM", 2.4],
  ["Mesa de queijos para eventos", "S014", "UN", 690],
];

const sample: Sample = (context, size) => {
  const records = context.records(ServicoSchema);
  for (const [nome, codigo, un, valorUnitario, recompraDias] of size === "full" ? services : services.slice(0, 3)) {
    records.create({ nome, codigo, un, valorUnitario, recompraDias, situacao: "ATIVO" });
  }
};
export default sample;
