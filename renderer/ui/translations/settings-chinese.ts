/** Texts of the settings that the general table lacks, with what the main process may answer there. */
export const settingsChinese = {
  'Saving…': '正在保存…',

  'The server does not accept this API key.': '服务器不接受这个 API 密钥。',
  'There is no list of models at this address. Check the base URL.': '该地址没有模型列表，请检查接口地址。',
  'The server cannot answer at the moment.': '服务器暂时无法应答。',
  'The certificate of this server is not trusted on this computer.': '本机不信任该服务器的证书。',
  'Your network refuses the connection to this address. Ask whoever looks after it.':
    '所在网络拒绝连接此地址。请联系负责网络的人员。',
  'No server answers at this address. Check the base URL, and whether the server is running.':
    '该地址没有服务器应答。请检查接口地址，并确认服务器已启动。',

  'Software updates': '软件更新',

  'Login cancelled.': '已取消登录。',
  'The sign-in was not finished within 5 minutes. Start it again.': '登录未在 5 分钟内完成，请重新开始。',
  'Leave name and password out of the address: the key has a field of its own.':
    '接口地址中请勿包含用户名和密码，密钥请填入专门的字段。',
  'Integrated terminal shell must be an absolute path.': '内置终端的 Shell 须填写绝对路径。',
  'Integrated terminal shell must be an executable file.': '内置终端的 Shell 须是可执行文件。',
  'Select a project first.': '请先选择案件。',
  'Trust this project before editing its configuration.': '请先信任此案件，再编辑它的配置。',
  'These settings were changed elsewhere in the meantime. Load them again and repeat the change.':
    '这些设置已在别处更改。请重新载入后再修改。',

  'Connect a model': '连接模型',
  'Pick a model below. It becomes the default.': '请在下方选择模型，所选模型将设为默认。',
  'Signed in': '已登录',
  'Key saved': '密钥已保存',
  'Key from an environment variable': '密钥来自环境变量',
  'Running on this computer': '正在本机运行',
  'Not running': '未运行',
  'Your own endpoint, without a key': '自己的接口，未使用密钥',
  'Remove {provider}? Its saved key is deleted as well.': '移除“{provider}”？保存的密钥也会一并删除。',
  'Configuration files and trust': '配置文件与信任',

  'Child conversations': '子对话',
  'Lets the agent start separate conversations for parts of its work': '让 Agent 为任务的一部分另开对话',
  'Built-in': '内置',
  'Your own': '用户',
} satisfies Readonly<Record<string, string>>;
