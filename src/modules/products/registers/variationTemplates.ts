/** Ready-made variations by branch of business. */
import type { AttributeRow } from "../shared/variations";

export interface Segment {
  key: string;
  label: string;
  icon: string;
}

export const segments: Segment[] = [
  { key: "all", label: "Todos", icon: "ri-apps-line" },
  { key: "vestuario", label: "Vestuário", icon: "ri-t-shirt-line" },
  { key: "calcado", label: "Calçado", icon: "ri-footprint-line" },
  { key: "eletro", label: "Eletro", icon: "ri-plug-line" },
  { key: "alimentos", label: "Alimentos", icon: "ri-restaurant-line" },
  { key: "moveis", label: "Móveis", icon: "ri-home-4-line" },
  { key: "outros", label: "Outros", icon: "ri-more-line" },
];

export const segmentIcon = (key: string): string =>
  (segments.find((segment) => segment.key === key) ?? segments[0]).icon;

export interface VariationTemplate {
  name: string;
  segment: string;
  description: string;
  attributes: AttributeRow[];
}

const row = (name: string, values: string): AttributeRow => ({ name, values: values.split(", ") });
const numbers = (from: number, to: number) =>
  Array.from({ length: to - from + 1 }, (_, index) => from + index).join(", ");
const colors = "Preto, Branco, Azul, Vermelho, Verde, Cinza";

export const variationTemplates: VariationTemplate[] = [
  {
    name: "Cor e tamanho",
    segment: "vestuario",
    description: "Roupas de adultos",
    attributes: [row("Cor", colors), row("Tamanho", "PP, P, M, G, GG")],
  },
  {
    name: "Tamanho numérico",
    segment: "vestuario",
    description: "Calças e saias",
    attributes: [row("Tamanho", "34, 36, 38, 40, 42, 44, 46, 48")],
  },
  {
    name: "Roupa infantil",
    segment: "vestuario",
    description: "Por idade",
    attributes: [row("Cor", colors), row("Idade", "2, 4, 6, 8, 10, 12, 14")],
  },
  {
    name: "Numeração de calçados",
    segment: "calcado",
    description: "Adultos, do 33 ao 44",
    attributes: [row("Cor", "Preto, Marrom, Branco"), row("Número", numbers(33, 44))],
  },
  {
    name: "Calçado infantil",
    segment: "calcado",
    description: "Do 18 ao 32",
    attributes: [row("Número", numbers(18, 32))],
  },
  {
    name: "Voltagem",
    segment: "eletro",
    description: "Aparelhos elétricos",
    attributes: [row("Voltagem", "110 V, 220 V, Bivolt")],
  },
  {
    name: "Cor e memória",
    segment: "eletro",
    description: "Celulares e tablets",
    attributes: [row("Cor", "Preto, Branco, Azul"), row("Memória", "64 GB, 128 GB, 256 GB, 512 GB")],
  },
  {
    name: "Peso da embalagem",
    segment: "alimentos",
    description: "O mesmo produto em vários pesos",
    attributes: [row("Peso", "100 g, 250 g, 500 g, 1 kg")],
  },
  {
    name: "Sabor",
    segment: "alimentos",
    description: "Sorvetes, sucos e doces",
    attributes: [row("Sabor", "Chocolate, Morango, Baunilha, Coco, Limão")],
  },
  {
    name: "Tamanho e borda",
    segment: "alimentos",
    description: "Pizzas",
    attributes: [row("Tamanho", "Broto, Média, Grande"), row("Borda", "Sem borda, Catupiry, Cheddar")],
  },
  {
    name: "Madeira e acabamento",
    segment: "moveis",
    description: "Móveis sob medida",
    attributes: [row("Madeira", "Carvalho, Nogueira, Freijó"), row("Acabamento", "Fosco, Brilhante")],
  },
  {
    name: "Tamanho de cama",
    segment: "moveis",
    description: "Camas, colchões e lençóis",
    attributes: [row("Tamanho", "Solteiro, Casal, Queen, King")],
  },
  { name: "Cor", segment: "outros", description: "Só a cor muda", attributes: [row("Cor", colors)] },
  {
    name: "Volume",
    segment: "outros",
    description: "Tintas, perfumes e produtos de limpeza",
    attributes: [row("Volume", "100 ml, 500 ml, 1 L, 5 L, 18 L")],
  },
];
