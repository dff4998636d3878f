/** Standard table of the CFOPs for incoming goods, by the suffix of the supplier's CFOP. */
import type { CfopEntradaJson } from "#schema/cfopentrada/cfopentrada_pb.js";

/**
 * Each row holds six fields in a fixed order: the supplier's suffix, its description, the suffix
 * for the entry, the suffix when the goods are for the company's own use or consumption, and the
 * CST and CSOSN of the ICMS. Suffix 405, for example, enters as 403, or as 407 for own use, with
 * 60 and 500. Where both entry suffixes are equal, as in 910, the use of the goods makes no
 * difference. The semicolon separates the fields, so a description may contain commas but no
 * semicolon. Each suffix has one row, and some, such as 121, have none, so a lookup must expect to
 * find nothing.
 */
const rows = `
101;Venda de produção própria;102;556;00;102
102;Venda de mercadoria de terceiros;102;556;00;102
103;Venda de produção própria fora do estabelecimento;102;556;00;102
104;Venda de mercadoria de terceiros fora do estabelecimento;102;556;00;102
105;Venda de produção que não transita pelo emitente;102;556;00;102
106;Venda de mercadoria que não transita pelo emitente;102;556;00;102
107;Venda de produção própria a não contribuinte;102;556;00;102
108;Venda de mercadoria de terceiros a não contribuinte;102;556;00;102
109;Venda de produção própria para a Zona Franca de Manaus;102;556;00;102
110;Venda de mercadoria de terceiros para a Zona Franca de Manaus;102;556;00;102
111;Venda de produção remetida antes em consignação industrial;113;556;00;102
112;Venda de mercadoria de terceiros remetida antes em consignação industrial;113;556;00;102
113;Venda de produção remetida antes em consignação;113;556;00;102
114;Venda de mercadoria de terceiros remetida antes em consignação;113;556;00;102
115;Venda de mercadoria recebida antes em consignação;102;556;00;102
116;Venda de produção originada de encomenda para entrega futura;117;556;00;102
117;Venda originada de encomenda para entrega futura;117;556;00;102
118;Venda de produção própria à ordem, entregue por conta do adquirente;118;556;00;102
119;Venda à ordem, entregue por conta do adquirente;118;556;00;102
120;Venda à ordem, entregue pelo vendedor remetente;121;556;00;102
122;Venda de produção própria, entregue a quem a industrializa para o adquirente;122;556;00;102
123;Venda de mercadoria de terceiros, entregue a quem a industrializa para o adquirente;122;556;00;102
124;Industrialização efetuada para outra empresa;124;556;00;102
125;Industrialização de mercadoria que não transitou pelo adquirente;125;556;00;102
151;Transferência de produção própria;152;557;00;102
152;Transferência de mercadoria de terceiros;152;557;00;102
155;Transferência de produção própria a partir de um depósito;152;557;00;102
156;Transferência de mercadoria de terceiros a partir de um depósito;152;557;00;102
160;Fornecimento de mercadoria de terceiros em ato cooperativo;159;159;00;102
201;Devolução de compra para industrialização;201;201;00;102
202;Devolução de compra para comercialização;202;202;00;102
210;Devolução de compra para prestação de serviço;202;202;00;102
401;Venda de produção própria com substituição tributária;403;407;60;500
402;Venda de produção própria entre substitutos tributários;403;407;60;500
403;Venda de mercadoria com substituição tributária, pelo substituto;403;407;60;500
404;Venda de mercadoria com imposto já retido, para outro estado;403;407;60;500
405;Venda de mercadoria com imposto já retido;403;407;60;500
408;Transferência de produção própria com substituição tributária;409;557;60;500
409;Transferência de mercadoria com substituição tributária;409;557;60;500
410;Devolução de compra para industrialização com substituição tributária;410;410;60;500
411;Devolução de compra para comercialização com substituição tributária;411;411;60;500
412;Devolução de bem do ativo imobilizado com substituição tributária;411;411;60;500
413;Devolução de material de uso ou consumo com substituição tributária;411;411;60;500
502;Remessa de mercadoria de terceiros para exportação;501;501;41;400
551;Venda de bem do ativo imobilizado;551;551;90;900
553;Devolução de compra de bem para o ativo imobilizado;202;202;00;102
556;Devolução de material de uso ou consumo;202;202;00;102
652;Venda de combustível de produção própria para comercialização;652;653;61;500
654;Venda de combustível para industrialização;651;653;61;500
655;Venda de combustível para comercialização;652;653;61;500
656;Venda de combustível a consumidor final;653;653;61;500
665;Retorno simbólico de combustível armazenado;664;664;61;500
666;Remessa de combustível armazenado por conta de terceiros;923;923;90;900
667;Venda de combustível a consumidor final de outro estado;653;653;61;500
901;Remessa para industrialização por encomenda;901;901;50;400
905;Remessa para depósito;905;905;41;400
908;Remessa em comodato ou locação;908;908;41;400
910;Bonificação, doação ou brinde;910;910;00;102
911;Amostra grátis;911;911;40;400
912;Remessa para demonstração;912;912;50;400
913;Retorno de demonstração;913;913;50;400
915;Remessa para conserto;915;915;50;400
916;Retorno de conserto;916;916;50;400
917;Remessa em consignação;917;917;00;102
918;Devolução de mercadoria em consignação;918;918;00;102
920;Remessa de vasilhames e embalagens;920;920;40;400
922;Faturamento de venda para entrega futura;922;922;90;900
923;Remessa por conta e ordem, em venda à ordem;923;923;90;900
929;Nota que acompanha cupom fiscal;102;556;00;102
949;Outra saída;949;949;90;900
`;

/**
 * The text is parsed once, when the module loads, and every importer shares the same objects. The
 * readonly type stops changes to the list but not to its entries, so copy an entry before altering
 * it. Trimming matters because the text begins and ends with a line break: without it, the split
 * would add an empty row at each end, with an empty suffix and nothing in the other fields.
 */
export const entries: readonly CfopEntradaJson[] = rows
  .trim()
  .split("\n")
  .map((row) => {
    // Fields are taken by position, so a row that lacks one shifts the rest to the left and leaves
    // the last undefined, with no error raised. Everything stays text on purpose of the format: as
    // a number, the CST "00" would become 0 and lose its digits. The row for 102 gives the entry
    // suffix "102", the suffix for own use "556", the CST "00" and the CSOSN "102".
    const [sufixo, descricao, sufixoEntrada, sufixoUsoConsumo, icmsCst, icmsCsosn] = row.split(";");
    return { sufixo, descricao, sufixoEntrada, sufixoUsoConsumo, icmsCst, icmsCsosn };
  });
