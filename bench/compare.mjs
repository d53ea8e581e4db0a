// Compares a program with DuckDB. The program finds the CSV file's path in MIRVANE_ROWS, does what it measures, and
// prints a line for each figure:
//
//   NAME FIGURE [TOTAL]     such as "cell 0.00015 81234.50"
//
// FIGURE is in seconds, for "size" in bytes. TOTAL is the sum of the last column of the result; when it's given it must
// be DuckDB's. Further queries: --query NAME=SQL before the program.
//
// Queries that are functions ask something else in each run; TOTAL is that of run 0. For those called "first-" the
// database is opened anew each time.
import { spawnSync } from 'node:child_process';
import { existsSync, rmSync, statSync } from 'node:fs';
import { createRequire } from 'node:module';

const usage = 'usage: bench/compare [--rows COUNT] [--query NAME=SQL]... PROGRAM [ARGUMENT...]';
const numbered = (letter, digits, number) => `'${letter}${String(number).padStart(digits, '0')}'`;
const month = (number) => `DATE '2021-01-01' + INTERVAL ${number} MONTH`;
const store = (run) => numbered('S', 3, run + 1);
const queries = {
  cell: `SELECT sum(revenue) FROM rows WHERE date BETWEEN '2023-03-01' AND '2023-03-31' AND line = 'L05' AND region = 'R03'`,
  'months-by-lines': `SELECT date_trunc('month', date) AS month, line, sum(revenue) FROM rows GROUP BY month, line`,
  'products-by-regions': 'SELECT product, region, sum(revenue) FROM rows GROUP BY product, region',
  'empty-cells': (run) => `SELECT product, date, sum(revenue) FROM rows WHERE store = ${store(run)} GROUP BY product, date`,
  'empty-lines': (run) => `SELECT count(DISTINCT product) + count(DISTINCT date) FROM rows WHERE store = ${store(run)}`,
  'first-cell': (run) =>
    `SELECT sum(revenue) FROM rows WHERE date >= ${month(26 + run)} AND date < ${month(27 + run)}
      AND line = ${numbered('L', 2, ((4 + run) % 10) + 1)} AND region = 'R03'`,
  'first-crosstab': (run) =>
    `SELECT date_trunc('month', date) AS month, line, sum(revenue) FROM rows
      WHERE region = ${numbered('R', 2, (run % 10) + 1)} GROUP BY month, line`,
  'first-drill': (run) =>
    `SELECT product, date_trunc('month', date) AS month, sum(revenue) FROM rows
      WHERE line = ${numbered('L', 2, (run % 10) + 1)} AND store = ${store(run)}
        AND date >= ${month((run % 5) * 12)} AND date < ${month((run % 5) * 12 + 12)} GROUP BY product, month`,
  'first-deep-crosstab': (run) =>
    `SELECT product, date_trunc('month', date) AS month, sum(revenue) FROM rows WHERE store = ${store(run)} GROUP BY product, month`,
};
const runs = 15;

const [out, ...program] = process.argv.slice(2);
let count = 10_000_000;
while (program[0]?.startsWith('--')) {
  const [option, value] = program.splice(0, 2);
  const equals = value?.indexOf('=') ?? -1;
  if (option === '--rows' && value > 0) count = Number(value);
  else if (option === '--query' && equals > 0) queries[value.slice(0, equals)] = value.slice(equals + 1);
  else fail(usage);
}
if (program.length === 0) fail(usage);

const csv = `${out}/rows-${count}.csv`;
if (!existsSync(csv)) run('build/release/bin/bench_rows', [csv, String(count)]);
const theirs = await measureDuckDb();
const ours = measureProgram();
process.exitCode = print(ours, theirs) ? 0 : 1;

function fail(text) {
  console.error(text);
  process.exit(2);
}

function run(name, args) {
  const result = spawnSync(name, args, {
    encoding: 'utf8',
    env: { ...process.env, MIRVANE_ROWS: csv },
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  if (result.status !== 0) fail(`${name} failed: ${result.error?.message ?? `exit code ${result.status}`}`);
  return result.stdout;
}

async function measureDuckDb() {
  const { DuckDBInstance } = createRequire(`${out}/`)('@duckdb/node-api');
  const file = `${out}/rows.duckdb`;
  rmSync(file, { force: true });
  let instance, connection;
  const open = async () => {
    instance = await DuckDBInstance.create(file);
    connection = await instance.connect();
  };
  const close = () => {
    connection.closeSync();
    instance.closeSync();
  };
  const seconds = async (work) => {
    const start = process.hrtime.bigint();
    await work();
    return Number(process.hrtime.bigint() - start) / 1e9;
  };
  await open();
  const figures = {};
  const load = await seconds(async () => {
    await connection.run(`CREATE TABLE rows AS FROM read_csv('${csv}')`);
    await connection.run('CHECKPOINT');
  });
  figures.load = { figure: load };
  figures.size = { figure: statSync(file).size };
  for (const [name, query] of Object.entries(queries)) {
    const sql = (run) => (typeof query === 'function' ? query(run) : query);
    const isFirst = name.startsWith('first-');
    const rows = (await connection.runAndReadAll(sql(0))).getRows();
    const times = [];
    for (let run = 1; run <= runs; ++run) {
      if (isFirst) close();
      times.push(
        await seconds(async () => {
          if (isFirst) await open();
          await connection.runAndReadAll(sql(run));
        }),
      );
    }
    times.sort((a, b) => a - b);
    figures[name] = { figure: times[runs >> 1], total: rows.reduce((sum, row) => sum + Number(row.at(-1)), 0) };
  }
  close();
  return figures;
}

function measureProgram() {
  const figures = {};
  for (const line of run(program[0], program.slice(1)).split('\n')) {
    const [name, figure, total] = line.split(' ');
    if (name in theirs && figure > 0) figures[name] = { figure: Number(figure), total };
    else if (line) console.log(line);
  }
  return figures;
}

function print(ours, theirs) {
  const text = (name, figure) =>
    name === 'size' ? `${(figure / 1e6).toFixed(1)} MB` : figure < 1 ? `${(figure * 1e3).toPrecision(3)} ms` : `${figure.toPrecision(3)} s`;
  let same = true;
  console.log(['', 'program', 'DuckDB', 'ratio'].map((cell) => cell.padEnd(20)).join(''));
  for (const [name, { figure, total }] of Object.entries(theirs)) {
    const own = ours[name];
    const ratio = own ? (own.figure / figure).toPrecision(3) : '';
    console.log([name, own ? text(name, own.figure) : '-', text(name, figure), ratio].map((cell) => cell.padEnd(20)).join(''));
    if (own?.total !== undefined && !(Math.abs(own.total - total) < 0.006)) {
      console.log(`  wrong result: the program's total is ${own.total}, DuckDB's is ${total.toFixed(2)}`);
      same = false;
    }
  }
  return same;
}
