/** Services of the national list that trades, workshops, schools and clinics issue notes for. */
import type { ServicoJson } from "#schema/nfseservico/nfseservico_pb.js";

const MAINTENANCE = ["1.2001.89.00", "Serviços de manutenção e reparação de outros maquinários"] as const;

type Row = [national: string, nome: string, cnaes?: string, nbs?: readonly [codigo: string, descricao: string]];

const rows: Row[] = [
  ["010101", "Análise e desenvolvimento de sistemas", "6201501"],
  ["010201", "Programação", "6201501"],
  ["010301", "Processamento, armazenamento ou hospedagem de dados, textos, imagens, vídeos, páginas eletrônicas, aplicativos e sistemas de informação", "6311900"],
  ["010401", "Elaboração de programas de computadores, inclusive de jogos eletrônicos", "6201501 6202300"],
  ["010501", "Licenciamento ou cessão de direito de uso de programas de computação", "6202300 6203100"],
  ["010601", "Assessoria e consultoria em informática", "6204000"],
  ["010701", "Suporte técnico em informática, inclusive instalação, configuração e manutenção de programas de computação e bancos de dados", "6209100"],
  ["010801", "Planejamento, confecção, manutenção e atualização de páginas eletrônicas", "6201502"],
  ["040101", "Medicina", "8630503"],
  ["040201", "Análises clínicas", "8640202"],
  ["040801", "Terapia ocupacional", "8650005"],
  ["041001", "Nutrição", "8650002"],
  ["041201", "Odontologia", "8630504"],
  ["041601", "Psicologia", "8650003"],
  ["050101", "Medicina veterinária", "7500100"],
  ["060101", "Barbearia, cabeleireiros, manicuros, pedicuros e congêneres", "9602501"],
  ["060201", "Esteticistas, tratamento de pele, depilação e congêneres", "9602502"],
  ["070101", "Engenharia", "7112000"],
  ["071001", "Limpeza, manutenção e conservação de vias e logradouros públicos, imóveis, chaminés, piscinas, parques, jardins e congêneres", "8121400"],
  ["080101", "Ensino regular pré-escolar, fundamental, médio e superior", "8512100 8513900 8520100"],
  ["080201", "Instrução, treinamento, orientação pedagógica e educacional, avaliação de conhecimentos de qualquer natureza", "8599604 8599699"],
  ["110201", "Vigilância, segurança ou monitoramento de bens, pessoas e semoventes", "8011101"],
  ["120801", "Feiras, exposições, congressos e congêneres", "8230001"],
  ["140101", "Lubrificação, limpeza, lustração, revisão, carga e recarga, conserto, restauração, blindagem, manutenção e conservação de máquinas, veículos, aparelhos, equipamentos, motores, elevadores ou de qualquer objeto", "4520001 4520003 4520005 3314719 9521500", MAINTENANCE],
  ["140201", "Assistência técnica", "3314719 9511800", MAINTENANCE],
  ["140601", "Instalação e montagem de aparelhos, máquinas e equipamentos, inclusive montagem industrial, prestados ao usuário final, exclusivamente com material por ele fornecido", "3321000"],
  ["170101", "Assessoria ou consultoria de qualquer natureza, não contida em outros itens desta lista", "7020400"],
  ["170601", "Propaganda e publicidade, inclusive promoção de vendas, planejamento de campanhas ou sistemas de publicidade", "7311400"],
  ["171001", "Planejamento, organização e administração de feiras, exposições, congressos e congêneres", "8230001"],
  ["171101", "Organização de festas e recepções; bufê", "5620102"],
  ["171401", "Advocacia", "6911701"],
  ["171901", "Contabilidade, inclusive serviços técnicos e auxiliares", "6920601"],
  ["260101", "Coleta, remessa ou entrega de correspondências, documentos, objetos, bens ou valores", "5320202"],
];

export const serviceCodes: ServicoJson[] = rows.map(([national, nome, cnaes = "", nbs]) => ({
  codigo: national.slice(0, 4),
  codigoNacional: national,
  nome,
  cnaes: cnaes.split(" ").filter(Boolean),
  listaNacional: { item: national.slice(0, 2), subitem: national.slice(2, 4), desdobroNacional: national.slice(4), codigoTributacaoNacional: national },
  nbs: nbs ? { codigo: nbs[0], descricao: nbs[1] } : {},
}));
