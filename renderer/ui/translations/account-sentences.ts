/** What the firm's account says by itself, in Chinese as it is thrown, with the English that a lawyer is shown. */
export const accountSentencesEnglish: Readonly<Record<string, string>> = {
  请通过浏览器登录: 'Sign in with your browser first.',
  请通过浏览器重新登录: 'Sign in again with your browser.',
  请通过浏览器重新登录此账号: 'Sign in again to this account with your browser.',
  '账号已退出，请重新登录': 'The account was signed out. Sign in again.',
  '账号已切换，请重新操作': 'The account was changed. Do this once more.',
  '账号身份不匹配，请重新登录': 'The service named another user. Sign in again.',
  账号不存在: "This account isn't saved on this device any more.",
  '账号 ID': 'The account',
  '账号操作正在进行，请稍后重试': 'The accounts are being changed already. Try again in a moment.',
  '账号配置暂不可写，请修复 auth.json 或账号资料文件后重新加载。':
    "The saved accounts can't be read, so they are not changed. Repair auth.json or account-state.json, then refresh the account.",

  '登录授权已失效，请通过浏览器重新登录': 'The sign-in is no longer valid. Sign in again with your browser.',
  '登录已超时，请重试': 'The sign-in took too long. Try again.',
  '授权服务不匹配，请重试': 'The answer came from another service. Sign in again.',
  '浏览器授权未完成，请重试': 'The sign-in was not finished in the browser. Try again.',
  已取消登录: 'The sign-in was cancelled.',

  '账号服务必须使用 HTTPS': "The address of your firm's service must begin with https://. Correct it in config.toml.",
  账号服务地址无效: "The address of your firm's service is not valid. Correct it in config.toml.",
  '无法连接账号服务 {name}，请检查网络后重试。':
    "Your firm's service {name} can't be reached. Check the network, then try again.",
  账号服务暂时不可用: "Your firm's service isn't available at the moment. Try again later.",
  账号服务返回了无效凭据: "Your firm's service gave an unusable answer to the sign-in. Tell your administrator.",
  账号资料无效: "Your firm's service gave an unusable profile. Tell your administrator.",
  '尚未配置用户管理服务；当前可以直接沿用本机 LLM 配置办案。':
    'No account service is set up. Work goes on with the models of this computer.',

  '模型由管理后台统一配置。': 'Your administrator chooses the models.',
  '管理员尚未配置模型，请联系管理员': 'Your administrator has not set up a model yet. Ask them to.',
  后台模型尚不可用: "Your firm's model isn't available yet.",
  后台模型不可用: "Your firm's model isn't available.",
  '正在保存草稿并重启，暂不能开始 Agent 任务。': 'The program is about to restart. Ask again afterwards.',
};

/** What it says in English, for Chinese lawyers. */
export const accountSentencesChinese: Readonly<Record<string, string>> = {
  'Unlock the system keychain to import the previous account file. The original file has been preserved.':
    '无法读取旧版程序加密保存的账号，原文件已保留。请通过浏览器重新登录。',
  'Invalid legacy account file; the original has been preserved.': '旧版账号文件已损坏，原文件已保留。',
  'Unsupported account-state.json format.': '账号资料文件 account-state.json 的格式不受支持。',
  'Invalid account-state.json; repair it before saving account changes.':
    '账号资料文件 account-state.json 已损坏，请先修复再更改账号。',
  'Invalid saved account profiles.': '已保存的账号资料已损坏。',
  'Invalid saved account profile.': '已保存的账号资料已损坏。',
  'Account credential identity does not match its auth.json account ID.':
    'auth.json 中的授权属于另一个账号，请通过浏览器重新登录。',
  'The model service': '模型服务',
  'Account credentials changed outside Corvelane. Reload and retry.': '账号授权已被其他程序更改，请刷新账号后重试。',
  'Case work is still active. Finish it before switching accounts.': '案件工作仍在进行，请完成后再切换账号。',
  'The file with your keys and accounts was emptied: {place}. Enter your keys again, or bring the file back from a backup.':
    '保存密钥和账户的文件已被清空：{place}。请重新输入密钥，或从备份恢复该文件。',
  "A part of the file with your keys and accounts can't be read: {place}. Correct it, or enter again what is missing.":
    '保存密钥和账户的文件有一部分无法读取：{place}。请修复该文件，或重新输入缺少的内容。',
  '{message} The cases of your account are there again as soon as you have signed in.':
    '{message}重新登录后，您账号中的案件即会恢复显示。',
  'The file with your keys and accounts is damaged: {place}. Correct it, or move it away and enter your keys again.':
    '保存密钥和账号的文件已损坏：{place}。请修复该文件，或将其移走后重新登录。',
};
