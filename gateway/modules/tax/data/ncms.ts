/**
 * NCM codes for the sample companies, with approximate tax rates: federal, federal for imported goods, and of Minas Gerais. The last column is
 * the CEST code for tax substitution.
 */
import type { NcmJson } from "#schema/ncm/ncm_pb.js";

/**
 * Three in the morning UTC is midnight at UTC-3, the time of Brasília, so the rates begin with a
 * local day.
 */
const START = "2026-07-01T03:00:00.000Z";
/**
 * By the same shift, this is the last second of a local day. Read as a UTC day, it would fall one
 * day later.
 */
const END = "2027-01-01T02:59:59.000Z";

/**
 * Rates use a decimal point, because a comma would turn into NaN when converted; commas are fine
 * in descriptions, where only the semicolon is reserved. An empty last field means that the code
 * has no CEST. The rows aren't strictly in order of code, so look them up by equality and not by
 * position. Both 85171231 and 85171300 have to stay: the first is revoked in favour of the second,
 * and the update of the official table walks these rows to mark the one and to read the
 * description of the other.
 */
const rows = `
02101200;Toucinho e bacon, salgados, secos ou defumados;6.38;14.11;12;1708400
02101900;Outras carnes de porco, salgadas, secas ou defumadas;6.38;14.11;12;1708400
04012010;Leite integral ultrapasteurizado;4.20;12.92;7;1701600
04051000;Manteiga;4.20;15.32;12;1702500
04061010;Muçarela;4.20;17.82;12;1702400
04061090;Outros queijos frescos, requeijão e ricota;4.20;17.82;12;1702400
04069010;Queijos de massa dura, como o parmesão;4.20;17.82;12;1702400
04069020;Queijos de massa semidura, como canastra e prato;4.20;17.82;12;1702400
04072100;Ovos de galinha, frescos;4.20;10.81;0;
04090000;Mel natural;13.45;18.47;18;
07019000;Batatas frescas;4.20;10.81;0;
08039000;Bananas frescas ou secas;4.20;10.81;0;
09011110;Café em grão, não torrado nem descafeinado;4.20;11.50;12;
09012100;Café torrado, não descafeinado;4.20;11.50;12;1709600
09012200;Café torrado e descafeinado;4.20;11.50;12;1709600
09024000;Chá preto, a granel ou em embalagens maiores;13.45;16.70;18;1709700
10063021;Arroz polido, brunido;4.20;12.10;7;
11010010;Farinha de trigo;4.20;12.10;7;1704400
15079011;Óleo de soja refinado, em recipientes de até 5 litros;4.20;12.10;7;1706500
15092000;Azeite de oliva extravirgem;13.45;17.45;18;1706700
16010000;Enchidos e produtos semelhantes, como linguiça e salame;13.45;18.55;12;1707700
17011300;Açúcar de cana mencionado na nota 2, como a rapadura;13.45;18.55;7;
17019900;Outros açúcares de cana, beterraba e sacarose pura;4.20;14.10;7;1709900
18069000;Outros chocolates e preparações com cacau;18.45;26.35;18;1700600
19019020;Doce de leite;13.45;19.85;18;1702900
19021900;Massas alimentícias não cozidas nem recheadas;4.20;14.20;12;1704900
19053100;Bolachas e biscoitos com açúcar;13.45;19.85;12;1705300
19059020;Bolachas e biscoitos sem recheio;13.45;19.85;12;1705600
19059090;Outros produtos de padaria e pastelaria, como pão de queijo;13.45;19.85;12;1706200
20019000;Hortaliças e frutas conservadas em vinagre;13.45;18.55;18;1703600
20079910;Geleias e marmelades;13.45;18.55;18;1709300
20079990;Purês e pastas de frutas, como a goiabada;13.45;18.55;18;1709300
20081900;Castanhas e outras sementes preparadas ou torradas;13.45;18.55;18;1703300
20089900;Outras frutas preparadas ou conservadas;13.45;18.55;18;1709500
21039021;Condimentos e temperos compostos, em embalagens de até 1 kg;13.45;19.85;18;1703400
21069030;Complementos alimentares, como a própolis;13.45;19.85;18;
22011000;Águas minerais e gaseificadas;17.45;22.95;18;0300300
22021000;Refrigerantes e outras águas com açúcar;17.45;22.95;18;0301000
22030000;Cervejas de malte;30.45;37.25;27;0302100
22041090;Espumantes;36.75;46.50;27;0202400
22042100;Vinhos em recipientes de até 2 litros;31.45;41.20;27;0202400
22084000;Rum e cachaça;46.25;57.80;27;0200300
22087000;Licores;46.25;57.80;27;0201100
22089000;Outras bebidas alcoólicas;46.25;57.80;27;0299900
24022000;Cigarros que contêm tabaco;68.45;82.10;27;0400100
25232910;Cimento comum;13.45;17.90;18;0500100
27101259;Gasolina, exceto de aviação;18.25;18.25;18;0600201
27101921;Óleo diesel;13.10;13.10;14;0600601
22071090;Álcool etílico hidratado, para combustível;13.45;18.90;14;0600100
27101932;Óleos lubrificantes com aditivos;20.45;26.90;18;0600700
27111910;Gás liquefeito de petróleo (GLP);13.45;13.45;12;0601100
30049029;Medicamentos para varejo, com outras substâncias;13.45;16.65;12;1300201
30049064;Medicamentos com derivados de benzodiazepina;13.45;16.65;12;1300201
30049069;Outros medicamentos com compostos heterocíclicos;13.45;16.65;12;1300201
33051000;Xampus para o cabelo;18.45;25.60;25;2002300
33061000;Dentifrícios;13.45;19.85;18;2002600
34011190;Sabonetes em barra;13.45;19.85;18;2003400
34022000;Sabões e detergentes para venda a retalho;16.45;22.60;18;1100500
39232190;Sacos e bolsas de polietileno;21.45;29.85;18;
40111000;Pneus novos para automóveis de passageiros;15.45;25.35;18;1600100
42022220;Bolsas de tecido;20.45;33.60;18;
44199000;Artigos de madeira para mesa ou cozinha;13.45;21.70;18;
46021900;Cestaria e outras obras de matérias vegetais para trançar;13.45;22.30;18;
48191000;Caixas de papel ou cartão ondulado;19.45;28.10;18;
48202000;Cadernos;13.45;22.30;18;1900600
49019900;Livros, brochuras e impressos semelhantes;0;0;0;
61091000;Camisetas de malha de algodão;13.45;33.80;18;
62034200;Calças e bermudas de algodão, masculinas;13.45;33.80;18;
62114200;Outro vestuário de algodão, feminino, como aventais;13.45;33.80;18;
63079090;Outros artigos têxteis confeccionados;13.45;33.80;18;
64039990;Outros calçados com parte superior de couro;13.45;33.80;18;
69120000;Louça e artigos de uso doméstico, de cerâmica;18.45;29.10;18;1400100
73239400;Artigos de uso doméstico de ferro ou aço, esmaltados;18.45;28.30;18;
82119100;Facas de mesa de lâmina fixa;18.45;28.30;18;
84713012;Computadores portáteis de até 3,5 kg, com tela de até 560 cm²;13.45;21.75;12;2103100
84714900;Outras máquinas de processamento de dados, em sistemas;13.45;21.75;12;2103000
84433299;Outras impressoras;13.45;21.75;12;2103700
85171231;Telefones celulares portáteis;13.45;22.30;18;2105300
85171300;Telefones inteligentes (smartphones);13.45;22.30;18;2105300
85176277;Aparelhos de rede sem fio;13.45;22.30;18;2111000
85235190;Cartões de memória e outros dispositivos não voláteis;13.45;22.30;18;2106400
85285200;Monitores para uso com computadores;13.45;21.75;12;2106900
90031100;Armações para óculos, de plástico;13.45;24.10;18;
90041000;Óculos de sol;20.45;31.70;18;
90015000;Lentes para óculos, de outras matérias;13.45;24.10;18;
94036000;Outros móveis de madeira;13.45;21.40;18;
95030099;Outros brinquedos;21.45;36.95;18;
`;

/**
 * Parsed once at load and used in several roles by the NCM rules: codes added to a company's table
 * when it asks for them, the answers of the simulated outside sources, and the rows that the
 * official update goes through. A code listed twice would be found only at its first row by
 * lookups, but visited twice by the update. Trimming drops the line breaks at both ends, which
 * would otherwise become rows with an empty code and rates of NaN.
 */
export const knownNcms: readonly NcmJson[] = rows
  .trim()
  .split("\n")
  .map((row) => {
    // All six values are text at this point, and the code remains so, since a number would lose
    // the leading zero of codes such as 02101200.
    const [codigo, descricao, federal, imported, state, cest] = row.split(";");
    // The row of 04051000 gives the rates 4.2, 15.32 and 12 and the list ["1702500"]. The row of
    // 07019000 ends in an empty field, and spreading that empty text adds nothing, so its entry
    // has no list of CEST codes at all instead of a list with an empty one. The municipal rate is
    // 0 for every code, and all rows share the same validity.
    return {
      codigo,
      descricao,
      aliquotaFederal: Number(federal),
      aliquotaFederalImportados: Number(imported),
      aliquotaEstadual: Number(state),
      aliquotaMunicipal: 0,
      inicioVirgencia: START,
      fimVirgencia: END,
      ...(cest && { cests: [cest] }),
    };
  });

/** Revoked NCM codes with their replacements. */
export const revoked: Readonly<Record<string, readonly string[]>> = { "85171231": ["85171300"] };

/** NCM codes that are missing at first, so that an update of the table has something to add. */
export const later: ReadonlySet<string> = new Set(["84433299", "85176277", "85235190", "85285200"]);
