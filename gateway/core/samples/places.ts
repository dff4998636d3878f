/** Addresses for sample data and for the postal-code stand-in, in the form of the public postal-code services. */
export interface Place {
  cep: string;
  logradouro: string;
  bairro: string;
  localidade: string;
  uf: string;
  ibge: string;
}

const rows = `
01310-100;Avenida Paulista;Bela Vista;São Paulo;SP;3550308
04538-132;Avenida Brigadeiro Faria Lima;Itaim Bibi;São Paulo;SP;3550308
01001-000;Praça da Sé;Sé;São Paulo;SP;3550308
13015-904;Avenida Francisco Glicério;Centro;Campinas;SP;3509502
11060-001;Avenida Ana Costa;Gonzaga;Santos;SP;3548500
14010-060;Rua General Osório;Centro;Ribeirão Preto;SP;3543402
20040-002;Avenida Rio Branco;Centro;Rio de Janeiro;RJ;3304557
22070-011;Avenida Nossa Senhora de Copacabana;Copacabana;Rio de Janeiro;RJ;3304557
24020-085;Rua da Conceição;Centro;Niterói;RJ;3303302
30130-010;Praça Sete de Setembro;Centro;Belo Horizonte;MG;3106200
30112-010;Rua Pernambuco;Savassi;Belo Horizonte;MG;3106200
38400-128;Avenida Afonso Pena;Centro;Uberlândia;MG;3170206
29010-120;Avenida Jerônimo Monteiro;Centro;Vitória;ES;3205309
80020-310;Rua XV de Novembro;Centro;Curitiba;PR;4106902
86010-190;Avenida Paraná;Centro;Londrina;PR;4113700
88010-001;Rua Felipe Schmidt;Centro;Florianópolis;SC;4205407
89201-400;Rua do Príncipe;Centro;Joinville;SC;4209102
90020-004;Rua dos Andradas;Centro Histórico;Porto Alegre;RS;4314902
95020-360;Avenida Júlio de Castilhos;Centro;Caxias do Sul;RS;4305108
40060-055;Avenida Sete de Setembro;Dois de Julho;Salvador;BA;2927408
50030-000;Avenida Marquês de Olinda;Recife;Recife;PE;2611606
60160-230;Avenida Dom Luís;Meireles;Fortaleza;CE;2304400
59012-300;Avenida Rio Branco;Ribeira;Natal;RN;2408102
66010-020;Avenida Presidente Vargas;Campina;Belém;PA;1501402
69005-070;Avenida Eduardo Ribeiro;Centro;Manaus;AM;1302603
70040-010;SBN Quadra 1;Asa Norte;Brasília;DF;5300108
74003-010;Avenida Goiás;Setor Central;Goiânia;GO;5208707
78005-300;Avenida Getúlio Vargas;Centro Norte;Cuiabá;MT;5103403
79002-071;Avenida Afonso Pena;Centro;Campo Grande;MS;5002704
30130-003;Avenida Afonso Pena;Centro;Belo Horizonte;MG;3106200
30160-011;Rua da Bahia;Centro;Belo Horizonte;MG;3106200
30170-120;Rua Curitiba;Centro;Belo Horizonte;MG;3106200
30190-060;Rua dos Tupis;Centro;Belo Horizonte;MG;3106200
30112-020;Avenida Getúlio Vargas;Savassi;Belo Horizonte;MG;3106200
30140-140;Avenida Cristóvão Colombo;Savassi;Belo Horizonte;MG;3106200
30130-170;Rua Sergipe;Funcionários;Belo Horizonte;MG;3106200
30220-000;Avenida do Contorno;Serra;Belo Horizonte;MG;3106200
30310-010;Rua Pium-í;Sion;Belo Horizonte;MG;3106200
30411-150;Avenida Amazonas;Prado;Belo Horizonte;MG;3106200
31010-290;Rua Pouso Alegre;Floresta;Belo Horizonte;MG;3106200
31270-010;Avenida Antônio Carlos;Pampulha;Belo Horizonte;MG;3106200
32010-370;Avenida João César de Oliveira;Eldorado;Contagem;MG;3118601
34000-230;Rua Chalmers;Centro;Nova Lima;MG;3144805
36010-040;Avenida Barão do Rio Branco;Centro;Juiz de Fora;MG;3136702
`;

export const places: readonly Place[] = rows
  .trim()
  .split("\n")
  .map((row) => {
    const [cep, logradouro, bairro, localidade, uf, ibge] = row.split(";");
    return { cep, logradouro, bairro, localidade, uf, ibge };
  });
