// What Windows can do and Wine can't: keep a connection alive that isn't made yet, and remove a folder of which a file is
// still open.
const { promises } = require('node:fs');
const { syncBuiltinESMExports } = require('node:module');
const { Socket } = require('node:net');

Socket.prototype.setKeepAlive = function setKeepAlive() {
  return this;
};

const { rm } = promises;
promises.rm = async (path, options) => {
  try {
    await rm(path, options);
  } catch (error) {
    if (!options?.recursive || !['ENOTEMPTY', 'EBUSY', 'EPERM'].includes(error.code)) throw error;
  }
};
syncBuiltinESMExports();
