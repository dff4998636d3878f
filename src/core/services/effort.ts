/** For tests: how much work something takes, on a machine of any speed and however busy it is. */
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

/** As a multiple of writing and reading 200,000 numbers, which takes some 20 ms of a processor in 2026. */
export async function effort(work: () => unknown): Promise<number> {
  const units: number[] = [];
  for (let i = 0; i < 5; i++) units.push(await cost(measure));
  const unit = units.toSorted((one, other) => one - other)[2]!;
  return (await cost(work)) / unit;
}
