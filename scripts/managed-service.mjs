// Plays a firm's service on this machine, for trying accounts by hand: node scripts/managed-service.mjs
// Its sign-in page accepts whoever comes, its model repeats the question.
import { loadSource } from './load-source.mjs';

const { startManagedService, firmUser } = await loadSource('tests/support/managed-service.ts');
const service = await startManagedService({
  port: 3999,
  users: [firmUser('lin', '林律师'), firmUser('wang', '王律师')],
});
service.models.respond((/** @type {{ messages: { text: string }[] }} */ { messages }) => ({
  pieces: [`您问的是：${messages.at(-1)?.text ?? ''}`],
}));
console.log(`The service runs at ${service.url}. In another terminal:

  CORVELANE_HOME=/tmp/firm CORVELANE_USER_DATA_DIR=/tmp/firm/data CORVELANE_SERVICE_URL=${service.url} npm start

The folders are its own, because an address that was used once is kept in the settings. Enter changes who signs in next, Ctrl+C ends the service.`);
process.stdin.on('data', () => {
  service.signIn = service.signIn === 'accept' ? 'other-user' : 'accept';
  console.log(`Next: ${service.users[service.signIn === 'accept' ? 0 : 1].name}`);
});
process.on('SIGINT', () => process.exit());
