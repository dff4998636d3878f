/** For tests: measures the work of a step, independent of the machine's speed and load. */
const spent = () => {
  const { user, system } = process.cpuUsage();
  return user + system;
};

async function cost(work: () => unknown): Promise<number> {
  const before = spent();
  await work();
  return spent() - before;
}

const numbers = Array.from({ length: 200_000 }, (_, index) => index * 7.25);
const measure = () => JSON.parse(JSON.stringify(numbers)) as unknown;

/** The result is a multiple of writing and reading 200,000 numbers, about 20 ms of processor time in 2026. */
export async function effort(work: () => unknown): Promise<number> {
  const units: number[] = [];
  for (let i = 0; i < 5; i++) units.push(await cost(measure));
  const unit = units.toSorted((one, other) => one - other)[2]!;
  return (await cost(work)) / unit;
}
