/** Goods for the company itself, and those transferred, lent or sent for work on them, have CFOPs of their own, also on their way back. */
const ownBack: Record<string, string> = {
  "151": "208",
  "152": "209",
  "406": "412",
  "407": "413",
  "551": "553",
  "556": "556",
  "901": "903",
  "905": "906",
  "908": "909",
  "912": "913",
  "915": "916",
  "917": "918",
};

/** CFOP of a return, in the opposite direction of the original. */
export function returnCfop(cfop = "", isLeaving: boolean): string {
  const isSubstituted = /^.40\d$/.test(cfop);
  // Own products, or material for production, have CFOPs of their own.
  const isIndustry = (isLeaving ? /^[123](101|116|120|401)$/ : /^.(101|103|105|109|401)$/).test(cfop);
  const direction: Record<string, string> = isLeaving
    ? { "1": "5", "2": "6", "3": "7" }
    : { "5": "1", "6": "2", "7": "3" };
  const first = direction[cfop[0] ?? ""] ?? cfop[0] ?? (isLeaving ? "5" : "1");
  // Fuels have CFOPs of their own: for use in production, to sell on, and for consumers.
  const [, fuel] = /^.65([1-6])$/.exec(cfop.replace("5667", "5656")) ?? [];
  if (fuel) return `${first}66${(Number(fuel) - 1) % 3}`;
  // Returnable bottles are no goods that are bought or sold.
  if (/^.92[01]$/.test(cfop)) return `${first}921`;
  const own = ownBack[cfop.slice(1)];
  if (own) return `${first}${own}`;
  if (isSubstituted) return `${first}${isIndustry ? "410" : "411"}`;
  return `${first}${isIndustry ? "201" : "202"}`;
}
