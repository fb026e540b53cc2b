// What `npm start` runs. It is no module, because modules are read by the very threads whose number is set here: each look
// at a drive that never answers takes one for good, and Node has four.
if (!process.env['UV_THREADPOOL_SIZE']) process.env['UV_THREADPOOL_SIZE'] = '24';
require('./node-rule.cjs');
import('./start.mjs').catch((error) => {
  console.error(error);
  process.exit(1);
});
