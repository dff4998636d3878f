import { ServicoSchema } from "#schema/servico/servico_pb.js";
import type { Sample } from "../../core/samples/samples.ts";
import { isOptician } from "../optics/shared/trade.ts";

type Row = [nome: string, codigo: string, un: string, valorUnitario: number, recompraDias?: number];

/** Small companies get the first three. Work reports are charged by the hour. */
const services: Row[] = [
  ["Montagem de cesta de presente", "S001", "UN", 18],
  ["Entrega na cidade", "S002", "UN", 12],
  ["Hora técnica", "HT", "H", 110],
  ["Entrega expressa", "S003", "UN", 25],
  ["Degustação guiada de cafés", "S004", "UN", 85],
  ["Curso de barista", "S005", "UN", 320],
  ["Aluguel de máquina de espresso", "S006", "MÊS", 450, 30],
  ["Manutenção preventiva de máquina de espresso", "S007", "UN", 180, 180],
  ["Troca de vedação do grupo", "S008", "UN", 95],
  ["Regulagem de moinho", "S009", "UN", 70, 90],
  ["Limpeza química da caldeira", "S010", "UN", 240, 365],
  ["Diagnóstico técnico", "S011", "UN", 60],
  ["Deslocamento", "S013", "KM", 2.4],
  ["Mesa de queijos para eventos", "S014", "UN", 690],
  ["Troca de resistência", "S015", "UN", 160],
  ["Afiação de mós", "S016", "UN", 130, 365],
  ["Calibração de balança", "S017", "UN", 90, 180],
  ["Troca de filtro de água", "S018", "UN", 55, 90],
  ["Higienização de vitrine refrigerada", "S019", "UN", 210, 180],
  ["Instalação de ponto de água", "S020", "UN", 280],
  ["Instalação elétrica do balcão", "S021", "UN", 350],
  ["Treinamento de atendentes", "S022", "DIA", 540],
  ["Consultoria de cardápio", "S023", "H", 150],
  ["Torra sob encomenda", "S024", "KG", 14],
  ["Moagem para prensa", "S025", "KG", 4],
  ["Embalagem a vácuo", "S026", "UN", 3.5],
  ["Aluguel de cafeteira para eventos", "S027", "DIA", 95],
  ["Garçom para degustação", "S028", "H", 45],
  ["Retirada e devolução de equipamento", "S029", "UN", 70],
  ["Laudo técnico", "S030", "UN", 120],
];

const forGlasses: Row[] = [
  ["Montagem de lentes", "S001", "UN", 60],
  ["Ajuste de armação", "S002", "UN", 20],
  ["Troca de plaquetas", "S003", "UN", 15],
  ["Hora técnica", "HT", "H", 80],
];

const sample: Sample = (context, size) => {
  const own = isOptician(context) ? forGlasses : services;
  const records = context.records(ServicoSchema);
  for (const [nome, codigo, un, valorUnitario, recompraDias] of size === "full" ? own : own.slice(0, 3)) {
    records.create({ nome, codigo, un, valorUnitario, recompraDias, situacao: "ATIVO" });
  }
};
export default sample;
