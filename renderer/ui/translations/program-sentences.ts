import { caseToolSentencesChinese } from '../../../common/case-tools.ts';

/**
 * What the main process and the agent say by themselves: failures, notices, what a command did. They come as finished
 * English sentences. What their blanks hold is told in `../program-sentences.ts`.
 */
export const programSentencesChinese: Readonly<Record<string, string>> = {
  // Around other sentences
  'The answer above is incomplete: write "go on" to get the rest. {message}':
    '以上回答不完整，输入“继续”可获取其余部分。{message}',
  "{message} So the earlier part of this conversation couldn't be summed up, and there is no room left: choose another model to go on.":
    '{message}因此无法概括较早的对话，而此对话已没有剩余空间：请改用其他模型后继续。',
  '{message} Trying again in {seconds} s.': '{message}{seconds} 秒后重试。',
  '{message} Try again in {count} minutes.': '{message}请在 {count} 分钟后重试。',
  '{message} Try again in {count} hours.': '{message}请在 {count} 小时后重试。',
  '{message} It says: "{quote}"': '{message}对方提示：“{quote}”。',
  '{message} Send /compact to sum up its beginning, choose another model, or begin a new conversation.':
    '{message}可发送 /compact 概括较早的内容，也可改用其他模型或新建对话。',
  '{message} Raise the context length in its settings to 32,000 or more.':
    '{message}请在其设置中将上下文长度调到 32,000 以上。',

  'The list of projects was damaged and is built again from their conversations. A project without conversations has to be added again.':
    '案件列表已损坏，现已根据对话重新建立。没有对话的案件需要重新添加。',
  'The database of your cases was damaged. Your cases are as they were at {when}; do again what came after. The damaged file is kept: {path}':
    '案件数据库已损坏，案件已恢复到 {when} 的状态，此后的工作需要重做。损坏的文件已保留：{path}',
  'The list of trusted projects was saved by a newer version of Corvelane: {path}':
    '受信任案件的列表由较新版本的 Corvelane 保存：{path}',
  'The list of projects was saved by a newer version of Corvelane and stays as it is. What you add or rename now is forgotten when this version ends; your conversations are kept.':
    '案件列表由较新版本的 Corvelane 保存，保持不变。此版本退出后，现在新增或改名的案件不会保留；对话均会保留。',
  'Some drafts, or the order of your projects and conversations, could not be read. The damaged file was kept: {path}':
    '部分草稿，或案件和对话的排列顺序无法读取。损坏的文件已保留：{path}',
  'Half-written words were saved by a newer version of Corvelane. They stay as they are until it runs again; what you write instead is forgotten when this version ends.':
    '未完成的文字由较新版本的 Corvelane 保存。在该版本再次运行之前，这些文字保持不变；此版本退出后，现在另写的文字不会保留。',
  'Half-written words could not be read. The damaged file was kept in the folder "half-written".':
    '未完成的文字无法读取。损坏的文件已保留在“half-written”文件夹中。',
  'Files attached to a draft were saved by a newer version of Corvelane. They are not shown, and stay as they are until it runs again.':
    '草稿的附件由较新版本的 Corvelane 保存，目前不显示；在该版本再次运行之前，这些附件保持不变。',
  'The list of files attached to a draft could not be read. Attach them again; the damaged list was kept in the folder "attachments".':
    '草稿的附件列表无法读取，请重新添加附件。损坏的列表已保留在“attachments”文件夹中。',
  'The list of files attached to a draft was damaged, and some of them may be missing. Check what is attached there.':
    '草稿的附件列表已损坏，可能缺少部分附件。请核对草稿的附件。',
  "{path} leads out of the project folder by a link, to {place}. What is there doesn't belong to this project. Go there only if the lawyer names that place.":
    '{path} 通过链接指向案件文件夹之外：{place}。该位置的内容不属于本案。仅当律师指明该位置时才可前往。',
  "Something that was said here can't be read. The file of this thread is damaged.":
    '此处有一部分内容无法读取。此对话的文件已损坏。',
  'There is no folder at {path}.': '{path} 处没有文件夹。',
  'A project is named by its whole path: {path}': '请填写案件文件夹的完整路径：{path}',

  // Models and providers
  "{service} doesn't accept the key. Check it in the settings under Providers.":
    '{service}不接受此密钥。请在“设置 > 服务商”中检查。',
  '{service} asks for a key. Enter it in the settings under Providers.':
    '{service}需要密钥。请在“设置 > 服务商”中填写。',
  "{service} doesn't accept the sign-in. Sign in again.": '{service}不接受此登录。请重新登录。',
  "{service} doesn't accept this key. Check that all of it was copied.": '{service}不接受此密钥。请检查是否复制完整。',
  '{service} says that the account has no credit left. Top it up, or choose another model.':
    '{service}提示账户余额不足。请充值，或改用其他模型。',
  '{service} is getting too many requests at the moment.': '{service}当前请求过多。',
  '{service} takes no more requests from this account for now.': '{service}暂不接受此账户的更多请求。',
  '{message} Ask whoever looks after it.': '{message}请联系其管理员。',
  '{service} says that the account has no credit left.': '{service}提示账户余额不足。',
  '{service} doesn\'t know the model "{model}".': '{service}没有模型“{model}”。',
  "{service} doesn't answer like a model service.": '{service}的应答不像模型服务。',
  '{service} is overloaded or out of order at the moment ({status}).': '{service}当前繁忙或出现故障（{status}）。',
  '{service} is overloaded or out of order at the moment.': '{service}当前繁忙或出现故障。',
  '{service} can\'t take a conversation of this length with the model "{model}".':
    '{service}的模型“{model}”容纳不下这么长的对话。',
  "{service} can't take this much at once. Send fewer pictures, or smaller ones.":
    '{service}一次接收不了这么多内容。请减少图片，或使用较小的图片。',
  'Your last message is too long for the model "{model}". Choose a model that reads more at once, or save the text as a file in the project folder: files are read piece by piece.':
    '您最后一条消息超出了模型“{model}”一次能读取的长度。请改用上下文更长的模型，或把文字存为案件文件夹中的文件：文件可以分段读取。',
  'The model "{model}" reads too little at once for this work. Choose another one, or raise its context length to 32,000 or more.':
    '模型“{model}”一次能读取的内容太少，无法完成这项工作。请选择其他模型，或将其上下文长度调到 32,000 以上。',
  'The model "{model}" can\'t use tools, so it can read no files.': '模型“{model}”不能调用工具，因此无法读取文件。',
  'The model "{model}" can\'t use tools, so it can read no files. Choose another one.':
    '模型“{model}”不能调用工具，因此无法读取文件。请选择其他模型。',
  'The model "{model}" can\'t use tools, so it can read no files. Choose another one, or switch on tool calling in its server.':
    '模型“{model}”不能调用工具，因此无法读取文件。请选择其他模型，或在其服务器上启用工具调用。',
  '{service} doesn\'t know the model "{model}". Choose another one, or check the address {address}.':
    '{service}没有模型“{model}”。请选择其他模型，或检查地址 {address}。',
  '{service} doesn\'t know the model "{model}". Choose another one.': '{service}没有模型“{model}”。请选择其他模型。',
  '{service} doesn\'t allow this account to use the model "{model}".': '{service}不允许此账户使用模型“{model}”。',
  '{service} has moved away from {address}. Correct the address in the settings.':
    '{service}已不在 {address}。请在设置中更正地址。',
  '{service} has moved away from {address}.': '{service}已不在 {address}。',
  '{service} refused the request ({status}).': '{service}拒绝了请求（{status}）。',
  '{service} refused the request.': '{service}拒绝了请求。',
  '{service} broke off in the middle of the answer.': '{service}在回答途中中断。',
  '{service} broke off the connection.': '{service}中断了连接。',
  "{service} sent an answer that can't be read.": '{service}的回答无法读取。',
  "{service} can't be reached: another server answers in its place.": '无法连接{service}：应答的是另一台服务器。',
  "{service} can't be reached: a web page came in place of its answer ({status}).":
    '无法连接{service}：收到的是网页，而不是它的回答（{status}）。',
  '{message} Your network may want you to sign in, or not allow this service. Open any page in your browser to see, or ask whoever looks after the network.':
    '{message}所在网络可能需要先登录，或不允许使用此服务。请在浏览器中打开任一网页查看，或联系负责网络的人员。',
  "{service} doesn't answer like a model service. Check its address: {address}":
    '{service}的应答不像模型服务。请检查地址：{address}',
  "{service} can't be reached safely: its certificate is not valid, or not known here. Ask whoever looks after your network: the environment variable NODE_EXTRA_CA_CERTS can name a file with your firm's own certificates.":
    '无法安全连接{service}：证书无效，或本机不认识此证书。请联系负责网络的人员：可在环境变量 NODE_EXTRA_CA_CERTS 中指定本单位的证书文件。',
  "{service} can't be reached: the proxy of your network refuses the connection ({status}).":
    '无法连接{service}：本单位网络的代理拒绝了连接（{status}）。',
  "{service} doesn't answer. Start it on this computer and try again.": '{service}没有应答。请在本机启动后重试。',
  "{service} can't be reached at {address}. Check the address, and whether the server is running.":
    '无法连接{service}（{address}）。请检查地址，并确认服务器已启动。',
  "{service} can't be reached. Check the internet connection. If your firm uses a proxy, the environment variable HTTPS_PROXY must name it.":
    '无法连接{service}。请检查网络连接。如本单位使用代理，须在环境变量 HTTPS_PROXY 中填写其地址。',
  '{service} is not connected. Enter its key in the settings under Providers, or choose another model.':
    '{service}尚未连接。请在“设置 > 服务商”中填写密钥，或选择其他模型。',
  'The provider "{name}" is not set up any more. Choose another model.': '服务商“{name}”已不在设置中。请选择其他模型。',
  'The model "{model}" can\'t see pictures. Choose one that can.': '模型“{model}”看不到图片。请改用能识别图片的模型。',
  'No model is set up yet. Connect a provider in the settings, or start a model server on this computer.':
    '尚未设置模型。请在设置中连接服务商，或在本机启动模型服务。',
  'Several model services are connected, and none is chosen. Choose the default model in the settings under Models.':
    '已连接多个模型服务，但尚未选择。请在“设置 > 模型”中选择默认模型。',
  'The model {name} is not known. Choose another one, or set up its provider.':
    '没有模型 {name}。请选择其他模型，或设置其服务商。',
  'No model is available yet. Sign in and try again.': '暂无可用模型。请登录后重试。',
  'The model gave an empty answer. Try again, or choose another model.':
    '模型没有给出回答。请重新发送，或选择其他模型。',
  '{service} stopped this answer because of its rules on content, so it is not complete. Ask in other words, or choose another model.':
    '{service}因其内容规则中止了回答，以上内容不完整。请换一种说法，或改用其他模型。',
  '{service} gave no answer because of its rules on content. Ask in other words, or choose another model.':
    '{service}因其内容规则没有给出回答。请换一种说法，或改用其他模型。',
  '{service} has too little memory for the model "{model}". Choose a smaller one.':
    '{service}的内存不足以运行模型“{model}”。请选择较小的模型。',
  'The question could not be sent to {service}: something is wrong in this program.':
    '问题未能发送给{service}：本程序出现故障。',
  'The model thought until its answer had reached the length limit. Choose a lower thinking level, or another model.':
    '模型的思考用尽了回答的长度上限。请降低思考程度，或改用其他模型。',
  'The model "{model}" reached its length limit before it had finished. Try again, or choose another model.':
    '模型“{model}”在写完之前达到了长度上限。请重试，或改用其他模型。',
  'The agent did the same {count} times in a row with the same result, so it was stopped. Ask for the work in smaller parts, or choose another model.':
    'Agent 连续 {count} 次重复同样的操作，结果也相同，已停止。请把工作分成较小的部分，或改用其他模型。',
  'The agent made the same mistake {count} times in a row, so it was stopped. Ask for the work in smaller parts, or choose another model.':
    'Agent 连续 {count} 次犯同样的错误，已停止。请把工作分成较小的部分，或改用其他模型。',
  'The model gave an empty answer.': '模型没有给出回答。',
  'The program ended before this was answered. Write "go on" to get the answer.':
    '回答完成前程序已退出。输入“继续”可重新获取回答。',
  'The answer reached the length limit of the model. Write "go on" to get the rest.':
    '回答已达到模型的长度上限。输入“继续”可获取其余部分。',
  'The agent ended its work without a word. If something is missing, write "go on".':
    'Agent 没有作出说明就结束了工作。如有遗漏，请输入“继续”。',
  'Summing up the earlier part of the conversation to make room.': '正在概括较早的对话，以腾出空间。',

  // Threads
  'First the papers of this folder are read, then your question is answered.':
    '先读取此文件夹中的材料，再回答您的问题。',
  Stopped: '已停止',
  Completed: '已完成',
  'Worked for {duration}': '用时 {duration}',
  'Continued the conversation': '已恢复会话',
  'Explored {count} files': '查阅了 {count} 个文件',
  'Explored 1 file': '查阅了 1 个文件',
  '{message}, {count} searches': '{message}，{count} 次检索',
  '{message}, 1 search': '{message}，1 次检索',
  '{count} searches': '{count} 次检索',
  '1 search': '1 次检索',
  'Used {count} tools': '使用了 {count} 次工具',
  'Used 1 tool': '使用了 1 次工具',
  'Renamed to {title}': '会话已重命名为“{title}”',
  'Reloaded skills and extensions': '已重新载入会话的技能和扩展',
  'Summarized the earlier part': '已压缩会话上下文',
  'Model set to {model}': '模型已设为 {model}',
  'Thinking set to {level}': '思考程度已设为 {level}',
  'This conversation uses the default model': '本会话未另行设置模型',
  'This conversation is still too short to be summed up.': '对话尚短，无需压缩。',
  'This entry is no longer part of the conversation. Open the branches again.':
    '该条目已不在对话中。请重新打开会话树。',
  'This message is no longer part of the conversation. Open the conversation again.':
    '该消息已不在对话中。请重新打开对话。',
  'Wait until the agent has finished before moving this conversation.': '请等待回答完成后再移动此对话。',
  'Wait for this conversation to finish before moving it to another project.': '请等待回答完成后再移动此对话。',
  'Wait for this conversation and its queued messages to finish before moving it.':
    '请等待回答和排队的消息处理完后再移动此对话。',
  'Wait until the agent has finished, or stop it first.': '请等待回答完成，或先停止。',
  'Another program has taken over this conversation, so the work here was stopped.':
    '此对话已被其他程序接管，这里的工作已停止。',
  'Another program has taken over this conversation.': '此对话已被其他程序接管。',
  'The conversation was closed.': '对话已关闭。',
  'This conversation is open in another program (process {pid} on {host}). Close it there, or wait a few minutes.':
    '此会话正在另一程序中打开（进程 {pid}，主机 {host}）。请先在那里关闭，或稍等几分钟再继续。',
  'This conversation is open in another program. Close it there, or wait a few minutes.':
    '此会话正在另一程序中打开。请先在那里关闭，或稍等几分钟再继续。',
  'This conversation is no longer in the list.': '此对话已不在列表中。',
  'Restore this conversation before you pin it.': '请先恢复此对话，再置顶。',
  'A conversation needs a name.': '对话名称不能为空。',
  'Start or choose a conversation first.': '请先新建或选择对话，再发送消息。',
  'Account changed before saving the restart draft. Retry in the current account.':
    '保存草稿前账号已切换，请在当前账号中重试。',
  'This file is no longer there.': '该文件已无法访问。',
  'This task is being worked on already.': '此任务已在进行中。',
  'The window is closed.': '窗口已关闭。',
  'Add optional instructions after /compact or send it directly from the slash menu.':
    '可在 /compact 后补充要求，也可从命令菜单直接发送。',
  'Choose a provider from the slash menu before sending /login.': '请先在命令菜单中选择服务商，再发送 /login。',
  'Choose a connected provider from the slash menu before sending /logout.':
    '请先在命令菜单中选择已连接的服务商，再发送 /logout。',
  'Choose a provider and model from the slash menu before sending /model.':
    '请先在命令菜单中选择服务商和模型，再发送 /model。',
  'Write the new name after /name.': '请在 /name 后输入对话名称。',
  'Open Enabled models from the slash menu or Settings.': '请从命令菜单或设置中打开“已启用模型”。',
  'Open Settings from the slash menu or Cmd+,.': '请从命令菜单打开设置。',
  'Choose a reasoning level from the slash menu before sending /thinking.':
    '请先在命令菜单中选择思考程度，再发送 /thinking。',

  // Folders, files and settings
  '{message} Until then the settings from before stay in force.': '{message}在此之前沿用原来的设置。',
  '{message} Until then none of its settings count.': '{message}在此之前忽略其中的设置。',
  '{path} has a mistake in line {line}, column {column}: {mistake}. Correct it in a text editor.':
    '{path} 第 {line} 行第 {column} 列有误（{mistake}）。请用文本编辑器更正。',
  '{path} has a mistake in its text. Correct it in a text editor.': '{path} 的内容有误。请用文本编辑器更正。',
  'This takes too much memory to be read here. Open it with its own program.':
    '读取此文件占用的内存过多，请用相应的程序打开。',
  'This takes too long to be read here. Open it with its own program.': '读取此文件耗时过长，请用相应的程序打开。',
  'The process that reads this has ended. Try again.': '读取进程已退出，请重试。',
  'This text takes too long to be read.': '读取此文本耗时过长。',
  'This skill takes too long to be read.': '读取此技能耗时过长。',
  'The skills and prompts of this project take too much memory, and are left out.':
    '读取此案件的技能和提示词占用的内存过多，已略过。',
  'The skills and prompts of this project take too long to be read, and are left out.':
    '读取此案件的技能和提示词耗时过长，已略过。',
  'The skills and prompts in {path} are too long to be used.': '{path} 中的技能和提示词过长，无法使用。',
  'Corvelane stopped while {project} was being opened, so it was not opened again.':
    '打开 {project} 时 Corvelane 意外停止，因此没有再次打开。',
  "The folder of this project can't be reached: {path}. It was moved or deleted, or its drive is not connected.":
    '无法访问此案件的文件夹：{path}。它可能已被移动、删除，或所在磁盘未连接。',
  'The folder could not be added: {path}': '无法添加文件夹：{path}',
  'This project is no longer in the list. Add its folder again.': '此案件已不在列表中。请重新添加文件夹。',
  '{path} holds a key for "{name}". It is not used there: save it in the settings under Providers and delete it from this file.':
    '{path} 中含有“{name}”的密钥。写在那里的密钥不会使用：请在“设置 > 服务商”中保存，并从该文件中删除。',
  "This conversation can't be saved: the disk is full.": '无法保存此对话：磁盘已满。',
  "This conversation can't be saved: you have no right to write there.": '无法保存此对话：没有写入权限。',
  "The list of projects and conversations can't be saved: the disk is full.": '无法保存案件和对话列表：磁盘已满。',
  "The list of projects and conversations can't be saved: you have no right to write there.":
    '无法保存案件和对话列表：没有写入权限。',
  "{path} can't be saved: the disk is full.": '无法保存 {path}：磁盘已满。',
  "{path} can't be saved: you have no right to write there.": '无法保存 {path}：没有写入权限。',
  'The file of this conversation is missing: {path}': '此对话的文件不见了：{path}',
  "The conversation's file is damaged. Bring it back from a backup, or begin a new conversation: {path}":
    '此对话的文件已损坏。请从备份中恢复，或新建对话：{path}',
  'A project needs a name.': '案件名称不能为空。',
  'Git is not installed, or not on the search path.': '本机未安装 Git，或未加入搜索路径。',
  'At most {count} terminals can be open here.': '每个对话最多可打开 {count} 个终端。',
  'This project is no longer in the list.': '此案件已不在列表中。',
  'Unknown project: {id}': '此案件已不在列表中。',
  'This is the project’s own folder, not a copy of it. Nothing was removed.':
    '这是案件自身的文件夹，不是工作副本，未作移除。',
  'This copy holds changes that the project does not have, so it was kept: {names}. Save what you need elsewhere, delete the rest and remove the copy again. It lies in {path}':
    '工作副本中有尚未并入主目录的更改，已予保留：{names}。请将需要的文件另存到别处，删除其余更改后再移除副本。位置：{path}',
  'Git took too long, and was ended.': 'Git 长时间没有响应，已停止。',
  'Turn notifications on or off in the settings of your system.': '请在系统设置中开启或关闭通知。',
  'This terminal was closed.': '此终端已关闭。',
  'Integrated terminal shell must be an absolute path: {path}': '内置终端的 Shell 须填写绝对路径：{path}',
  'Integrated terminal shell was not found: {path}': '找不到内置终端的 Shell：{path}',
  'This folder has no Git records, so its changes can’t be listed here. Each file’s versions are under Materials and Results.':
    '此文件夹没有 Git 记录，无法在这里列出变更。各文件的版本请见“材料”和“成果”。',
  'This folder’s Git records can’t be used, so its changes can’t be listed here. Each file’s versions are under Materials and Results.':
    '无法使用此文件夹的 Git 记录，不能在这里列出变更。各文件的版本请见“材料”和“成果”。',
  'Git returned an unreadable changed-file status.': 'Git 返回的变更列表无法读取。',
  "This project is no longer in the list, so its changes can't be shown.": '此案件已不在列表中，无法列出变更。',
  'A separate copy holds what was last committed in Git, and nothing has been committed here yet.':
    '工作副本取自 Git 中最近一次提交的内容，而此文件夹还没有任何提交。',
  'A conversation in this copy is still at work. Stop it, or wait for its end, and remove the copy again.':
    '此工作副本中有对话仍在进行。请先停止或等待其结束，再移除工作副本。',
  'This folder has no Git records, so it can have no separate copy.': '此文件夹未使用 Git 管理，不能建立工作副本。',
  'Enter a key.': '请填写密钥。',
  'This key holds signs that no key has. Copy it again.': '密钥中含有无效字符。请重新复制。',
  '{name} offers no sign-in. Enter a key instead.': '{name}不支持登录。请改为填写密钥。',
  "OpenRouter didn't complete the sign-in. Start it again.": 'OpenRouter 未完成登录，请重新开始。',
  'There is no endpoint "{name}" any more.': '接口“{name}”已不存在。',
  'Provider ID “{name}” is already in use.': '服务标识“{name}”已被使用。',
  'Unknown provider: {name}': '服务商“{name}”已不在设置中。',
  'Unknown skill: {name}': '此技能已不存在：{name}',
  'Unknown extension: {name}': '此扩展已不存在：{name}',
  'Select a project to change its settings.': '请先选择案件，再更改它的设置。',
  'Select a project to change its trust.': '请先选择案件，再更改对它的信任。',
  'Trust this project before changing its settings.': '请先信任此案件，再更改它的设置。',
  'This project has a default model of its own, which counts only once you trust the project. Trust it in Settings > Models, or choose a model for this conversation.':
    '此案件另有自己的默认模型，信任此案件后才会生效。请在“设置 > 模型”中信任它，或为本次对话选择模型。',
  'The list of trusted projects is damaged: {path}. Move it away and decide again.':
    '信任案件的列表已损坏：{path}。请将其移走后重新选择。',
  '{path} is being changed already.': '{path} 正在更改，请稍后重试。',
  "{path} can't be saved: {reason}.": '无法保存 {path}（{reason}）。',
  'Another process has changed {path} meanwhile. Try again.': '{path} 已被其他程序更改，请重试。',

  // What an agent did with other conversations, and what it is told to ask of them
  'Queued a message to a conversation: {detail}': '已排队等待发送给对话：{detail}',
  'Listed {count} conversations': '列出 {count} 个对话',
  'Listed 1 conversation': '列出 1 个对话',
  'Done with another conversation': '已处理另一对话',
  'This child conversation is no longer in the list.': '此子对话已不在列表中。',

  // Answers of /status and /session
  'Your administrator chooses the model': '模型由管理员统一配置',
  'Model {model} · Thinking {level}': '模型 {model} · 思考程度 {level}',
  'Model {model}': '模型 {model}',
  'Thinking {level}': '思考程度 {level}',
  'Conversation {title} · ID {id} · Project {place} · Working': '对话“{title}” · 标识 {id} · 案件“{place}” · 正在回答',
  'Conversation {title} · ID {id} · Project {place} · Failed':
    '对话“{title}” · 标识 {id} · 案件“{place}” · 上次回答失败',
  'Conversation {title} · ID {id} · Project {place}': '对话“{title}” · 标识 {id} · 案件“{place}”',

  // What the program, its windows and the system can't do
  'Corvelane could not start.': 'Corvelane 无法启动。',
  'Refusing to open unsupported URL: {address}': '不支持打开此链接：{address}',
  'Only web addresses are opened outside: {address}': '只能打开网址：{address}',
  'This system has no program "{name}" to open it with.': '系统中没有用于打开它的程序“{name}”。',
  'The system has no application that opens it.': '系统中没有可打开它的应用。',
  'This drive has no Trash, so nothing was deleted. In File Explorer it can be deleted for good.':
    '此磁盘没有废纸篓，因此未删除。如需永久删除，请在文件资源管理器中操作。',
  'Unknown request: {name}': '程序不认识此操作：{name}。请重新启动程序。',
  'Invalid configuration scope.': '设置的范围无效。',
  'Main window is not available for login instructions.': '主窗口已关闭，无法登录。请打开主窗口后重试。',
  'Main window is not available for login.': '主窗口已关闭，无法登录。请打开主窗口后重试。',
  'Updates have not been started.': '更新服务尚未启动，请稍后重试。',
  'Invalid update action': '更新操作无效。',
  'Invalid release manifest': '更新信息无效。',
  'Oversized manifest': '更新信息无效。',
  'Update source unavailable': '无法连接更新服务器。',
  'Empty response': '更新服务器没有应答。',
  'No valid release feed': '没有可用的更新来源。',
  'No installer': '没有安装包。',
  'Oversized installer': '安装包大小不符，未予使用。',
  'Installer checksum mismatch': '安装包校验不符，未予使用。',
  'The window was closed.': '窗口已关闭。',
  'The page is gone.': '窗口已关闭。',
  'The page is not ready.': '窗口尚未就绪，请重试。',
  'The page for notifications was closed.': '通知未能显示。',
  'The place of the window is not known.': '无法确定窗口的位置。',
  'The program did not answer.': '程序没有应答，请重试。',
  'A part of a message is missing: {part}': '传输不完整，请重试（{part}）。',
  'The dialog could not ask: {message}': '对话框未能打开：{message}',
  'The browser has ended ({reason}).': '显示窗口的浏览器已退出（{reason}）。',
  'The browser has ended.': '显示窗口的浏览器已退出。',
  "A policy of your firm keeps {place} from showing Corvelane's windows. Ask your administrator to set the policy RemoteDebuggingAllowed to true for it, or to install another of Chromium, Chrome and Edge.":
    '本单位的策略不允许 {place} 显示 Corvelane 的窗口。请管理员为其将策略 RemoteDebuggingAllowed 设为 true，或安装 Chromium、Chrome、Edge 中的另一个浏览器。',
  "The browser {place} doesn't start: {message}": '浏览器 {place} 无法启动：{message}',
  'No browser was found to show the windows in: install Chromium, Chrome or Edge, or name its program in CORVELANE_BROWSER.':
    '未找到用于显示窗口的浏览器：请安装 Chromium、Chrome 或 Edge，或在 CORVELANE_BROWSER 中指定其程序。',
  'Another instance of the program shows the windows.': '程序已经在运行。',

  // What kept a tool of the agent from its work
  '{place} does not exist. Use find or ls to see what is there.': '{place} 不存在。',
  '{place} is protected: this user has no right to it.': '没有权限访问 {place}。',
  '{place} is a folder. Use ls to list it.': '{place} 是文件夹。',
  '{place} leads through something that is no folder.': '{place} 的路径中有不是文件夹的部分。',
  '{place} is open in another program. Close it there first.': '{place} 正被其他程序占用，请先在那里关闭。',
  '{place} could not be written: the disk is full.': '无法写入 {place}：磁盘已满。',
  '{place} could not be written: its folder can only be read.': '无法写入 {place}：所在文件夹为只读。',
  '{place} has a name that is too long for this disk.': '{place} 的名称过长。',
  "{program} can't be started in {place}: {message}": '无法在 {place} 中启动 {program}：{message}',
  '{place} holds bytes that are no text, which a change would destroy. Write the changed text to a new file.':
    '{place} 含有不是文字的内容，修改会将其破坏，因此未作改动。',
  "{place} is no text file; it can't be changed as text.": '{place} 不是文本文件，不能按文本修改。',
  "{place} would be {kind}, which can't be written as plain text. Use the case tools: save_result makes a document, edit_case_file changes one. If this session has no such tools, write a Markdown file and convert a copy of it with bash.":
    '{place} 不能写成纯文本，须用案件工具保存。',
  "{place} is a picture in a format that models don't take. Make a PNG copy with bash and read that.":
    '{place} 的图片格式不受模型支持，须先转为 PNG。',
  '{place} has {size}, too much to read. Search it with grep.': '{place} 大小为 {size}，过大而不能通读，只能检索。',
  '{place} is no text file ({kind}).': '{place} 不是文本文件（{kind}）。',
  '{place} has {size}; a picture to look at may have {limit} at most. Make a smaller copy with bash.':
    '{place} 大小为 {size}，超过图片上限 {limit}，须先缩小。',
  'The file has only {count} lines; line {line} is beyond its end.': '文件只有 {count} 行，没有第 {line} 行。',
  'The pattern is no valid expression: {message}. To find it as it stands, set "literal".': '检索式无效：{message}。',
  'The search failed: {message}': '检索失败：{message}',
  'Not carried out: the call before it ended the turn.': '未执行：前一步已结束本轮工作。',
  'There is no tool "{name}". These can be used now: {names}.': '没有名为“{name}”的工具。',
  'The arguments of {name} are no valid JSON. Send the call again.': '调用 {name} 的参数格式有误，未执行。',
  "The arguments of {name} don't fit {reason}\nCorrect them and call it again.": '调用 {name} 的参数有误，未执行。',

  // Files and Git
  'Invalid directory path': '文件夹路径无效。',
  'Invalid file path': '文件路径无效。',
  'Path is not a directory.': '该位置不是文件夹。',
  '{place} is no ordinary file.': '{place} 不是普通文件。',
  '{place} leads out of the project.': '{place} 不在案件文件夹内。',
  '{place} is too large.': '{place} 过大。',
  'This is no picture: {place}': '这不是图片：{place}',
  'The picture is too large to be opened.': '图片过大，无法打开。',
  'The process that opens pictures has ended.': '打开图片的进程已退出，请重试。',
  "The picture can't be saved: the disk is full.": '无法保存图片：磁盘已满。',
  "The picture can't be saved: you have no right to write there.": '无法保存图片：没有写入权限。',
  'Entry key does not match its filename.': '保存的附件已损坏。',
  'Persisted UI state could not be fully restored: {message}': '未能完整恢复上次的窗口和草稿：{message}',
  'Legacy UI state could not be fully migrated: {message}': '未能完整接收旧版本的窗口和草稿：{message}',
  'A separate copy needs a folder.': '请为工作副本选择文件夹。',
  'The separate copy {place} was made, but is not listed. Open the project again.':
    '工作副本 {place} 已建立，但未能列出。请重新打开此案件。',
  'NUL-delimited Git status output is missing its terminator': 'Git 返回的变更列表不完整。',
  'Malformed Git status record': 'Git 返回的变更列表无法读取。',
  'Git rename or copy record is missing its source path': 'Git 返回的变更列表不完整。',
  '{place} is not in a git repository.': '{place} 没有 Git 记录。',
  'Git printed more than can be read.': 'Git 返回的内容过长，无法读取。',
  'Git ended with status {status}.': 'Git 未能完成（{status}）。',

  // Model servers
  'Response from {address} is missing a "data" array': '{address} 的应答中没有模型列表',
  'Timed out after 5s contacting {address}': '连接 {address} 超过 5 秒没有应答',
  'Nothing answers.': '没有应答。',
  'The list of models was refused ({status}).': '模型列表请求被拒绝（{status}）。',
  'The answer holds no list of models.': '应答中没有模型列表。',
  'The address of {service} must start with http:// or https://, and is "{address}".':
    '{service}的地址须以 http:// 或 https:// 开头，现为“{address}”。',
  'Ollama can read only {size} tokens at once.': 'Ollama 一次只能读取 {size} 个 token。',
  "Ollama is set to read only {size} tokens at once, and this conversation has about {length}. Raise the context length in Ollama's settings to 32,000 or more and try again.":
    'Ollama 设置为一次只读取 {size} 个 token，而此对话约有 {length} 个。请在 Ollama 的设置中将上下文长度调到 32,000 以上后重试。',
  'Ollama answered {status}.': 'Ollama 返回错误（{status}）。',
  'The model service speaks a form that this version doesn\'t know ("{form}"). Update Corvelane.':
    '模型服务使用了此版本不支持的接口（{form}）。请更新 Corvelane。',

  // Kept with a document in words for those who have a service
  '图片需要识别，登录服务后重试。': '图片需要识别。请连接能识别图片的模型，然后重试。',
  '{count} 页需要识别，登录服务后重试。当前材料尚未完整解析。':
    '{count} 页需要识别，材料尚未完整读取。请连接能识别图片的模型，然后重试。',

  // Kept with a scan in Chinese, with a reason of the model's service
  '第 {count} 页识别失败（{model}）：{message}': '第 {count} 页识别失败（{model}）：{message}',
  '图片识别失败（{model}）：{message}': '图片识别失败（{model}）：{message}',

  // Extensions and skills
  'Case tools': '案件工具',
  'Search project evidence and save cited legal results': '查找案件材料，并保存附有出处的成果',
  "This project's configuration switches it off.": '已在此案件的配置中停用。',
  'It runs only after you have trusted this project in the settings.': '须先在设置中信任此案件，才会运行。',
  'It has no default export that is a function.': '扩展没有默认导出的函数，无法运行。',
  'The extension "{name}" can\'t be started: {message}': '扩展“{name}”无法启动：{message}',
  "{name} can't be started: {message}": '{name}无法启动：{message}',
  'It did not start within {seconds} seconds.': '超过 {seconds} 秒未能启动。',
  'It did not finish within {seconds} seconds.': '超过 {seconds} 秒未能完成。',
  'Observed working in corvelane.': '已在 Corvelane 中使用过。',
  '/{command} requires terminal-only {capability} and is not supported in Corvelane yet. Use the agent CLI in the terminal for this command.':
    '/{command} 需要只有终端才有的功能（{capability}），在 Corvelane 中不能使用。',
  'Unsupported slash command: /tree': '/tree 不能在此使用。',

  // Extensions
  '{count} commands · {message}': '{count} 条命令 · {message}',
  '1 command · {message}': '1 条命令 · {message}',
  '{count} commands': '{count} 条命令',
  '1 command': '1 条命令',
  '{count} tools': '{count} 个工具',
  '1 tool': '1 个工具',
  'The extension "{name}" can\'t be started: {reason}': '扩展“{name}”无法启动：{reason}',
  'The extension "{name}" uses "{capability}", which only a terminal offers.':
    '扩展“{name}”使用了“{capability}”，只有终端才提供此功能。',
  'The skill "{name}" is switched off or no longer there. See Skills.': '技能“{name}”已停用或已不存在。请查看“技能”。',
  'The skill "{name}" can\'t be read: {reason}': '技能“{name}”无法读取：{reason}',

  // What the agent's tools did. The first that fits counts, so the general ones stand last.
  ...caseToolSentencesChinese,
  'The child conversation is no longer there.': '子对话已不存在。',
  'Say what the child conversation is to do.': '请填写交给子对话的任务。',
  'Write what the child conversation is to be told.': '请填写要发送给子对话的内容。',
  'A child conversation is being started already.': '正在建立子对话，请稍候。',
  'Choose a conversation before you start a child of it.': '请先选择对话，再建立子对话。',
  'Child conversations of older versions can only be read.': '旧版的子对话记录只能查看。',
  'The child conversation did not begin in time. Start it again.': '子对话未能及时开始，请重新启动。',
  'The child conversation did not begin to work. Start it again.': '子对话未能开始工作，请重新启动。',
  'The child conversation could not be started: {reason}': '子对话未能启动：{reason}',
  'Started a child conversation: {detail}': '已启动子对话：{detail}',
  'Started a child conversation': '已启动子对话',
  'Listed the conversations': '列出对话',
  'Read a conversation: {detail}': '读取对话：{detail}',
  'Read a conversation': '读取对话',
  'Sent a message to a conversation: {detail}': '已向对话发送消息：{detail}',
  'Sent a message to a conversation': '已向对话发送消息',
  'Searched for “{text}” in {place}': '在 {place} 中检索“{text}”',
  'Searched for “{text}”': '检索“{text}”',
  'Looked for files named “{text}” in {place}': '在 {place} 中查找文件“{text}”',
  'Looked for files named “{text}”': '查找文件“{text}”',
  'Looked through the project folder': '查看案件文件夹',
  'Looked through {place}': '查看 {place}',
  'Ran a command: {detail}': '运行命令：{detail}',
  'Searched with {tool}': '用 {tool} 检索',
  'Searched {detail}': '检索 {detail}',
  'Read a file': '读取文件',
  'Read {detail}': '读取 {detail}',
  'Explored files with {tool}': '用 {tool} 查阅文件',
  'Explored .': '查阅案件文件夹',
  'Explored {detail}': '查阅 {detail}',
  'Ran {tool}: {detail}': '运行 {tool}：{detail}',
  'Ran {tool}': '运行 {tool}',
};
